import { lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { errorCode } from '@corvelane/protocol';
import { turns } from '@corvelane/storage';
import { KnownFiles } from './known-files.ts';
import { QuietTimers } from './quiet-timers.ts';
import { watchFolder, type FolderWatch } from './watch-folder.ts';

export type FileChange = 'create' | 'update' | 'delete';

interface Watching {
  root: string;
  /** Whether what is missing in the folder is gone. While the folder itself is away, it is not. */
  isThere: () => boolean;
  isIgnored: (path: string) => boolean;
  quietMs: number;
  /** Whoever starts is left alone until then; only after it is everything looked at once, and told. */
  firstLookAfter: Promise<unknown>;
  /** When others began to read the folder: what changed since may have escaped them. */
  readSince: number;
  /** Pages that were there before, as others remember them. */
  remembered: () => readonly string[];
  onChange: (path: string, change: FileChange) => void;
}

/** So many changes at once that the system may have dropped some. */
const TOO_MANY = 2000;

/**
 * Tells of each file and folder below a root once it has been quiet for a while, and what then became of it. What was there
 * before is looked at beside everything else, since a large folder would hold up the start.
 */
export function watchFiles({
  root,
  isThere,
  isIgnored,
  quietMs,
  firstLookAfter,
  readSince,
  remembered,
  onChange,
}: Watching): FolderWatch {
  const known = new KnownFiles();
  const timers = new QuietTimers(quietMs);
  /** Paths with a pending change at which something came or went. */
  const renamed = new Set<string>();
  /** What was quiet before everything had been looked at once; until then nothing is told. */
  let early: Set<string> | null = new Set();
  let tell: typeof onChange = () => {};
  /** What went from a folder before it was looked at is told by nobody. */
  let mayHaveLost = false;

  const settle = (path: string): void => {
    if (early) return void early.add(path);
    const cameOrWent = renamed.delete(path);
    const standing = standingAt(join(root, path));
    if (standing === 'unreadable') return;
    if (standing === null) disappeared(path);
    else if (!standing.isFolder) take(path, standing.changedAt);
    else if (cameOrWent) {
      if (path && !known.hasFolder(path)) takeFolder(path, standing.changedAt);
      compare(path).catch((error: unknown) => console.error(`${join(root, path)} could not be compared`, error));
    }
  };
  const take = (path: string, changedAt: number): void => {
    const before = known.changedAt(path);
    if (known.hasFolder(path)) disappeared(path);
    known.addFile(path, changedAt);
    if (changedAt >= readSince) early?.add(path);
    tell(path, before === undefined ? 'create' : 'update');
  };
  const takeFolder = (path: string, changedAt: number): void => {
    known.addFolder(path);
    if (early && changedAt >= readSince) mayHaveLost = true;
    tell(path, 'create');
  };
  const disappeared = (path: string): void => {
    if (!isThere()) return;
    const below = known.remove(path);
    tell(path, 'delete');
    for (const file of below) if (!timers.has(file) && !renamed.has(file)) tell(file, 'delete');
  };

  /** Tells what became of everything below a folder that came or was away. What changes meanwhile is told by itself. */
  async function compare(
    folder: string,
    othersWait = turns(),
    isPending = (path: string) => timers.has(path),
  ): Promise<void> {
    const at = (name: string): string => (folder ? `${folder}/${name}` : name);
    for (const name of new Set([...namesIn(join(root, folder)), ...known.namesIn(folder)])) {
      const path = at(name);
      if (isIgnored(path) || isPending(path)) continue;
      const standing = standingAt(join(root, path));
      if (standing === 'unreadable') continue;
      if (standing === null) disappeared(path);
      else if (standing.isFolder) {
        if (!known.hasFolder(path)) takeFolder(path, standing.changedAt);
        await compare(path, othersWait, isPending);
      } else if (known.changedAt(path) !== standing.changedAt) take(path, standing.changedAt);
      const turn = othersWait();
      if (turn) await turn;
    }
  }

  /** Pages that went before they were looked at, alone or with a folder, and of which nothing is told by itself. */
  function goneUnseen(): string[] {
    const isGone = (path: string): boolean => standingAt(join(root, path)) === null;
    if (!mayHaveLost && !Array.from(renamed).some(isGone)) return [];
    return remembered().filter((path) => known.changedAt(path) === undefined && isGone(path));
  }

  const watching = watchFolder(root, isIgnored, (path, event) => {
    if (event === 'rename') renamed.add(path);
    timers.restart(path, () => settle(path));
    if (path && timers.size > TOO_MANY) {
      renamed.add('');
      timers.restart('', () => settle(''));
    }
  });
  const begin = async (): Promise<void> => {
    await firstLookAfter;
    if (!early) return;
    // What came meanwhile is told as new; what only has new content was there before.
    await compare('', turns(), (path) => renamed.has(path));
    const waiting = early;
    if (!waiting) return;
    for (const path of goneUnseen()) waiting.add(path);
    early = null;
    tell = onChange;
    for (const path of waiting) settle(path);
  };
  begin().catch((error: unknown) => console.error(`${root} could not be looked at`, error));
  return {
    close() {
      watching.close();
      timers.clear();
      early = null;
      tell = () => {};
    },
  };
}

interface Standing {
  readonly isFolder: boolean;
  /** Not when the text was written: an old file may have come from elsewhere just now. */
  readonly changedAt: number;
}

/** Null when nothing is there. Judged at once, so that no event can come between. Links count as files. */
function standingAt(place: string): Standing | null | 'unreadable' {
  try {
    const found = lstatSync(place);
    return { isFolder: found.isDirectory(), changedAt: found.ctimeMs };
  } catch (error) {
    return ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '') ? null : 'unreadable';
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
