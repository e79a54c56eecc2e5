// Runs each argument as a command, all at once, and fails when one of them does. What a command says is shown in one
// piece when it has ended.
import { spawn } from 'node:child_process';
import { once } from 'node:events';

const passed = await Promise.all(process.argv.slice(2).map(run));
process.exitCode = passed.every(Boolean) ? 0 : 1;

async function run(command: string): Promise<boolean> {
  const began = performance.now();
  const child = spawn(command, { shell: true, stdio: ['ignore', 'pipe', 'pipe'] });
  const said: Buffer[] = [];
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (bytes: Buffer) => said.push(bytes));
  const [code] = (await once(child, 'close')) as [number | null];
  const seconds = Math.round((performance.now() - began) / 1000);
  console.log(`> ${command}: ${code === 0 ? 'done' : 'FAILED'} after ${seconds} s`);
  process.stdout.write(Buffer.concat(said));
  return code === 0;
}
