import { NameTaken } from '@corvelane/storage';

/** A name's extension: its last dot and what follows, unless the name begins with that dot. */
export function splitExtension(path: string): { stem: string; extension: string } {
  const dot = path.lastIndexOf('.');
  const hasExtension = dot > path.lastIndexOf('/') + 1;
  return hasExtension ? { stem: path.slice(0, dot), extension: path.slice(dot) } : { stem: path, extension: '' };
}

/** The path, then the same with a number, and last with the time, which nothing else will have taken. */
export function* nameCandidates(path: string): Generator<string, void> {
  yield path;
  const { stem, extension } = splitExtension(path);
  for (let number = 2; number < 1000; number += 1) yield `${stem} ${number}${extension}`;
  yield `${stem} ${Date.now()}${extension}`;
}

/**
 * The path, or the first free one beside it. Somebody may still take it before it is written: write create-only, and ask
 * again when that is refused.
 */
export async function freePath(wanted: string, taken: (path: string) => boolean | Promise<boolean>): Promise<string> {
  let candidate = wanted;
  for (candidate of nameCandidates(wanted)) if (!(await taken(candidate))) break;
  return candidate;
}

/** Writes at the path, or beside it under the next free name; never over what somebody put there meanwhile. */
export async function atFreePath(
  wanted: string,
  taken: (path: string) => boolean | Promise<boolean>,
  write: (free: string) => Promise<void>,
): Promise<string> {
  for (;;) {
    const free = await freePath(wanted, taken);
    try {
      await write(free);
      return free;
    } catch (error) {
      if (!(error instanceof NameTaken)) throw error;
    }
  }
}
