// Checks the types of every part of the project, all at once.
import { spawn } from 'node:child_process';
import { once } from 'node:events';

const tsc = 'node_modules/typescript-7/bin/tsc';
const ngc = 'node_modules/@angular/compiler-cli/bundles/src/bin/ngc.js';
const parts = [
  [tsc, '-p', '.'],
  [tsc, '-p', 'bridge'],
  [tsc, '-p', 'packages/desktop/page'],
  [tsc, '-p', 'e2e'],
  [ngc, '-p', 'src/renderer/tsconfig.json', '--noEmit'],
];
const codes = await Promise.all(
  parts.map(async (command) => {
    const [code] = (await once(spawn(process.execPath, command, { stdio: 'inherit' }), 'exit')) as [number | null];
    return code;
  }),
);
process.exitCode = codes.some((code) => code !== 0) ? 1 : 0;
