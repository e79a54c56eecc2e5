import { FILE_NOT_FOUND, NAME_TAKEN, nameAt, RpcError } from '@corvelane/protocol';
import { assertNameIsSafe } from '../engine/refusals.ts';
import type { EngineState } from '../engine/state.ts';

/** Where something stands, and where it is to stand. */
export interface Ends {
  readonly from: string;
  readonly to: string;
}

/** Other programs allow names that people may not choose here. They can be kept. */
export function assertNewName({ from, to }: Ends, keepsName = false): void {
  if (!keepsName && nameAt(from) !== nameAt(to)) assertNameIsSafe(to);
}

export async function assertThere(engine: EngineState, path: string, what: 'page' | 'folder' | 'file'): Promise<void> {
  if (!(await engine.files.exists(path))) throw new RpcError(`${what} not found: ${path}`, FILE_NOT_FOUND, { path });
}

export const nameTaken = (path: string): RpcError => new RpcError(`target exists: ${path}`, NAME_TAKEN, { path });

export async function assertFree(engine: EngineState, ends: Ends): Promise<void> {
  if (await isOtherSpelling(engine, ends)) return;
  if ((await engine.files.exists(ends.to)) || engine.namesHeld?.(ends.to)) throw nameTaken(ends.to);
}

/** On a volume that ignores letter case, a name may be changed to another spelling of itself. */
async function isOtherSpelling(engine: EngineState, { from, to }: Ends): Promise<boolean> {
  if (from === to || (await engine.files.named(to))) return false;
  const [source, target] = await Promise.all([engine.files.identity(from), engine.files.identity(to)]);
  return source !== null && source.ino !== '0' && source.ino === target?.ino;
}

/** Installs who knows the names that the followed cloud workspace holds; answers how to remove them again. */
export function holdNames(engine: EngineState, held: (path: string) => boolean): () => void {
  engine.namesHeld = held;
  return () => {
    if (engine.namesHeld === held) engine.namesHeld = null;
  };
}
