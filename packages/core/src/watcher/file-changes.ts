import { lstatSync, readdirSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { KnownFiles } from './known-files.ts';
import { QuietTimers } from './quiet-timers.ts';
import { watchFolder, type FolderWatch } from './watch-folder.ts';

export type FileChange = 'create' | 'update' | 'delete';

/** Tells of each file and folder below a root once it has been quiet for a while, and what then became of it. */
export async function watchFiles(
  root: string,
  isIgnored: (path: string) => boolean,
  quietMs: number,
  onChange: (path: string, change: FileChange) => void,
): Promise<FolderWatch> {
  const known = new KnownFiles();
  const timers = new QuietTimers(quietMs);
  /** Paths with a pending change at which something came or went. */
  const renamed = new Set<string>();

  const settle = (path: string): void => {
    const cameOrWent = renamed.delete(path);
    const kind = kindOf(join(root, path));
    if (kind === null) disappeared(path);
    else if (cameOrWent) appeared(path, kind);
    else if (kind === 'file') onChange(path, 'update');
  };
  const appeared = (path: string, kind: 'file' | 'folder'): void => {
    known.add(path, kind === 'folder');
    onChange(path, 'create');
    if (kind === 'file') return;
    // Not every system tells of what a folder already held when it came.
    for (const name of namesIn(join(root, path))) {
      const child = `${path}/${name}`;
      const childKind = isIgnored(child) || known.has(child) || timers.has(child) ? null : kindOf(join(root, child));
      if (childKind) appeared(child, childKind);
    }
  };
  const disappeared = (path: string): void => {
    const below = known.remove(path);
    onChange(path, 'delete');
    for (const file of below) if (!timers.has(file)) onChange(file, 'delete');
  };

  const onEvent = (path: string, event: 'rename' | 'change'): void => {
    if (event === 'rename') renamed.add(path);
    timers.restart(path, () => settle(path));
  };

  await learn(known, root, '', isIgnored);
  const watching = watchFolder(root, isIgnored, onEvent, (path) => known.isFile(path));
  return {
    close() {
      watching.close();
      timers.clear();
    },
  };
}

async function learn(
  known: KnownFiles,
  root: string,
  below: string,
  isIgnored: (path: string) => boolean,
): Promise<void> {
  const entries = await readdir(join(root, below), { withFileTypes: true }).catch(() => []);
  const shown = entries.filter((entry) => !isIgnored(below + entry.name));
  for (const file of shown.filter((entry) => entry.isFile())) known.add(below + file.name, false);
  const folders = shown.filter((entry) => entry.isDirectory());
  for (const folder of folders) known.add(below + folder.name, true);
  await Promise.all(folders.map((folder) => learn(known, root, `${below}${folder.name}/`, isIgnored)));
}

/** Judged at once, so that no event can come between. Links count as files. */
function kindOf(path: string): 'file' | 'folder' | null {
  try {
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (!found) return null;
    return found.isDirectory() ? 'folder' : 'file';
  } catch {
    return null;
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
