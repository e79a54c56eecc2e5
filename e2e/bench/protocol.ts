/*
 * Times how much the shared model adds to the import of zod, for several sets of modules: the
 * index, what the shell and the engine load, and all records. Each set becomes a temporary entry
 * file that fresh Node processes import after zod. Two sets are held to a target through show; the
 * others are printed for comparison and cannot miss one.
 */
import { execFileSync } from 'node:child_process';
import { globSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { modulesLoadedBy } from '../../src/workers/test/loaded-modules.ts';
import { median, show } from './figure.ts';

const PACKAGE = new URL('../../packages/protocol/src/', import.meta.url);
const ROUNDS = 7;
/**
 * The clock is not set back between the imports, so ms includes bareMs and the ratio starts at 1.
 * If zod takes 20 ms and the modules 10 ms more, that is 30 beside 20, or 1.5 times.
 */
const TIME_IMPORTS = `
  const began = performance.now();
  await import(process.argv[1]);
  const bareMs = performance.now() - began;
  await import(process.argv[2]);
  console.log(JSON.stringify({ ms: performance.now() - began, bareMs }));`;

type Times = { ms: number; bareMs: number };

/**
 * Importing zod and then the shared model, beside zod alone, in fresh processes. The index is only a part of the package,
 * so what the processes really load of it is measured as well.
 */
export async function measureProtocol(): Promise<string[]> {
  const index = [inPackage('index.ts')];
  const shell = await loadedOfPackage('src/main/start/run-shell.ts');
  const folder = await loadedOfPackage('src/workers/engine-process.ts', 'ipc/contract/engine.ts');
  // Both entries may load the same modules, and the set keeps each of them once.
  const engine = [...new Set([...folder, ...(await loadedOfPackage('src/workers/services.ts'))])];
  const records = globSync('{model,ipc}/**/*.ts', { cwd: fileURLToPath(PACKAGE), exclude: ['**/*.test.ts'] });
  const target = { times: 2 };
  return [
    show({ name: 'zod and the index of the shared model', ...timeImport(index), target }),
    show({ name: 'zod and what the shell starts with of it', ...timeImport(shell), target }),
    note('zod and what the engine starts with of it, the contract included', timeImport(engine)),
    note('zod, all records and the engine contract, which no process loads', timeImport(records.map(inPackage))),
    note(
      'zod and the index without the compile cache, as at the very first start',
      timeImport(index, { cached: false }),
    ),
  ];
}

const inPackage = (file: string): string => new URL(file, PACKAGE).href;

/**
 * The seven spaces stand where show prints its six-character verdict and a space, so the names
 * line up.
 */
const note = (name: string, { ms, bareMs }: Times): string =>
  `       ${name}: ${ms.toFixed(1)} ms beside ${bareMs.toFixed(1)} ms, ${(ms / bareMs).toFixed(2)} times`;

async function loadedOfPackage(entry: string, ...more: string[]): Promise<string[]> {
  const loaded = await modulesLoadedBy(new URL(`../../${entry}`, import.meta.url));
  // Keeps what lies in the package and drops other modules, zod included if it is loaded directly.
  // The files in "more" are added whether or not the entry loaded them.
  return [...loaded.filter((url) => url.startsWith(PACKAGE.href)), ...more.map(inPackage)];
}

function timeImport(modules: readonly string[], { cached = true } = {}): Times {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-bench-'));
  try {
    const entry = join(folder, 'entry.mjs');
    // One static import for each module, so that a single dynamic import of this file loads the
    // whole set.
    writeFileSync(entry, modules.map((url) => `import ${JSON.stringify(url)};`).join('\n'));
    const args = ['--input-type=module', '-e', TIME_IMPORTS, import.meta.resolve('zod'), pathToFileURL(entry).href];
    // Node leaves out a variable that is undefined, so without the cache even a setting inherited
    // from this process does not reach the child. The cache lies in the temporary folder and
    // starts out empty for each set.
    const env = { ...process.env, NODE_COMPILE_CACHE: cached ? join(folder, 'cache') : undefined };
    const run = () => JSON.parse(execFileSync(process.execPath, args, { env, encoding: 'utf8' })) as Times;
    run(); // fills the cache
    const runs = Array.from({ length: ROUNDS }, run);
    // The two medians are taken separately and may come from different runs.
    return { ms: median(runs.map(({ ms }) => ms)), bareMs: median(runs.map(({ bareMs }) => bareMs)) };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
