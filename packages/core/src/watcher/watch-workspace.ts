import { existsSync, readdirSync } from 'node:fs';
import {
  isRootPath,
  PERSONAL_LAYOUT,
  schemeOf,
  toDiskPath,
  toPublicPath,
  USER_SCHEME,
  type EngineEvent,
  type PathLayout,
} from '@corvelane/protocol';
import { IGNORED_DIRS, type Emitter, type FileStore, type FolderStore } from '@corvelane/storage';
import { Backlog } from './backlog.ts';
import { watchFiles, type FileChange } from './file-changes.ts';
import { QuietTimers } from './quiet-timers.ts';
import { watchFolder, type FolderWatch } from './watch-folder.ts';

/** How long a path must be left alone before its change is taken in. */
const WATCHER_DEBOUNCE_MS = 150;

/** What the watcher needs of an engine. */
export interface WatchedEngine {
  readonly root: string;
  readonly files: Pick<FileStore, 'layout' | 'has'>;
  readonly personalRoot: string | null;
  readonly pluginPackages: Pick<FolderStore, 'root' | 'mkdirp'>;
  readonly events: Pick<Emitter<EngineEvent>, 'emit'>;
  readonly index: { allDocumentPaths(): string[] };
  readonly folderIsThere: () => boolean;
  readonly ingestExternalChange: (path: string, seen: 'create' | 'update') => Promise<void>;
  readonly ingestExternalDelete: (path: string) => Promise<void>;
}

export interface WorkspaceWatch {
  /** Changes that are still waiting for quiet are dropped. */
  stop(): Promise<void>;
}

interface WatchOptions {
  debounceMs?: number;
  /** What other programs do is told once this has come. */
  firstLookAfter?: Promise<unknown>;
  /** When the engine began to read its folder. */
  readSince?: number;
}

/** Tells an engine what other programs do to its folder, to the person's own folder and to installed plugins. */
export async function watchWorkspace(
  engine: WatchedEngine,
  { debounceMs = WATCHER_DEBOUNCE_MS, firstLookAfter = Promise.resolve(), readSince = Infinity }: WatchOptions = {},
): Promise<WorkspaceWatch> {
  const backlog = new Backlog();
  const takeIn = (path: string, change: FileChange): Promise<void> =>
    change === 'delete' ? engine.ingestExternalDelete(path) : engine.ingestExternalChange(path, change);
  const deliver = (path: string, change: FileChange): void =>
    backlog.add(() =>
      takeIn(path, change).catch((error: unknown) => console.error(`a change of ${path} could not be taken in`, error)),
    );

  const { root, personalRoot } = engine;
  const watches: FolderWatch[] = [];
  const stop = (): void => {
    for (const watch of watches) watch.close();
    backlog.clear();
  };
  const watch = (
    folder: string,
    layout: PathLayout,
    isThere: () => boolean,
    onChange: (path: string, change: FileChange) => void,
  ): void => {
    const remembered = (): string[] =>
      engine.index.allDocumentPaths().flatMap((path) => (layout.has(schemeOf(path)) ? toDiskPath(path, layout) : []));
    const when = { quietMs: debounceMs, firstLookAfter, readSince };
    // A workspace may lie in a folder that was somebody's before, with any number of files beside its own.
    const isIgnored = (path: string): boolean => isHidden(path) || toPublicPath(path, layout) === undefined;
    watches.push(watchFiles({ root: folder, isThere, isIgnored, ...when, remembered, onChange }));
  };
  try {
    const { layout } = engine.files;
    watch(root, layout, engine.folderIsThere, (diskPath, change) => {
      const path = toPublicPath(diskPath, layout);
      if (path !== undefined && !isRootPath(path)) deliver(path, change);
    });
    if (personalRoot !== null && engine.files.has(USER_SCHEME)) {
      const isThere = (): boolean => existsSync(personalRoot);
      watch(personalRoot, PERSONAL_LAYOUT, isThere, (path, change) => deliver(USER_SCHEME + path, change));
    }
    await engine.pluginPackages.mkdirp('');
    const plugins = engine.pluginPackages.root;
    watches.push(watchPlugins(plugins, debounceMs, (id) => engine.events.emit({ type: 'plugin.changed', id })));
  } catch (error) {
    stop();
    throw error;
  }
  return { stop: async () => stop() };
}

/** Only a root's own "node_modules" is left out: below it, the name may be anybody's. */
const isHidden = (path: string): boolean => IGNORED_DIRS.has(path.split('/', 1)[0]!) || hasDotName(path);
/** Unfinished writes and installs, displaced packages and the folders of other tools are named so. */
const hasDotName = (path: string): boolean => path.startsWith('.') || path.includes('/.');

function watchPlugins(root: string, quietMs: number, onChange: (id: string) => void): FolderWatch {
  const timers = new QuietTimers(quietMs);
  const known = new Set(readdirSync(root));
  const changed = (id: string): void => {
    known.add(id);
    timers.restart(id, () => onChange(id));
  };
  const watching = watchFolder(root, hasDotName, (path) => {
    if (path) return changed(path.split('/', 1)[0]!);
    for (const id of new Set([...known, ...readdirSync(root)])) if (!hasDotName(id)) changed(id);
  });
  return {
    close() {
      watching.close();
      timers.clear();
    },
  };
}
