import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { newFolder, startEngine, type RunningEngine } from '../../src/workers/test/running-engine.ts';

/** The engine's process without a shell, for as long as the test runs; `read` answers what a page's file says. */
export function openEngine(root = newFolder()): RunningEngine & { read: (path: string) => string } {
  const engine = startEngine({ root });
  onTestFinished(async () => {
    engine.child.kill();
    await engine.child.ended;
    rmSync(root, { recursive: true, force: true });
  });
  return { ...engine, read: (path) => readFileSync(join(root, 'Data', path), 'utf8') };
}
