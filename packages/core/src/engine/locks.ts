import { Mutex } from '@corvelane/storage';
import type { EngineState } from './state.ts';

function lockFor(engine: EngineState, path: string): Mutex {
  const known = engine.pathLocks.get(path);
  if (known) return known;
  const lock = new Mutex();
  engine.pathLocks.set(path, lock);
  return lock;
}

/** Runs work under one path's lock. Nothing that takes the same lock may be called from it. */
export function lockPath<T>(engine: EngineState, path: string, work: () => Promise<T> | T): Promise<T> {
  return lockFor(engine, path).run(work);
}

/** Several locks are taken here alone, in one common order: that is why nobody waits for each other forever. */
export function lockPaths<T>(engine: EngineState, paths: Iterable<string>, work: () => Promise<T> | T): Promise<T> {
  const locks = [...new Set(paths)].toSorted().map((path) => lockFor(engine, path));
  const under = locks.reduceRight<() => Promise<T>>(
    (inner, lock) => () => lock.run(inner),
    async () => work(),
  );
  return under();
}

/** Runs work while no move is under way and none starts. */
export function whileNothingMoves<T>(engine: EngineState, work: () => Promise<T> | T): Promise<T> {
  return engine.moveQueue.run(work);
}
