/*
 * Brings up the engine for one folder and takes it down again. Opening holds the folder, then
 * builds the workspace, history database, file store and index in turn, joins them with the
 * options into one EngineState, and starts to follow the folder only once that state is complete.
 * From then on, checkpoint changes are passed on as engine events, and the folder's return sets
 * off a rescan. Shutdown settles pages first, then history and index, and lets go of the folder
 * last.
 */
import { FileStore, FolderStore, holdFolder, makeFolder } from '@corvelane/storage';
import { openHistoryDb } from '../db/history-db.ts';
import { ShadowStore } from '../documents/shadow-store.ts';
import { Checkpoints } from '../history/checkpoints.ts';
import { MovePlans } from '../moves/journal.ts';
import { openIndex } from '../search/open-index.ts';
import { SemanticIndex } from '../search/semantic.ts';
import { Recovery } from '../trash/recovery.ts';
import { Trash } from '../trash/trash.ts';
import {
  INSTALLS_FILE,
  PLUGIN_DATA_FOLDER,
  PLUGINS_FOLDER,
  THEMES_FOLDER,
  appFolder,
} from '../workspace/app-folder.ts';
import { installSourceStore } from '../workspace/install-sources.ts';
import { memoryOpenedPages } from '../workspace/opened-pages.ts';
import { prepareWorkspace } from '../workspace/workspace.ts';
import { lookForFolder } from './folder-there.ts';
import { rescan } from './outside/outside-changes.ts';
import { finish } from './pages/doc-close.ts';
import { cancelRender } from './pages/open-pages.ts';
import { freshState, type EngineOptions, type EngineState } from './state.ts';
import { reconcileCanvasHistory } from './writing/canvas-change.ts';

/** Opens a folder, which is made only now if ever: its identity, its databases, and an index that agrees with its files. */
export async function openEngine(root: string, options: EngineOptions): Promise<EngineState> {
  await makeFolder(root);
  // The hold comes before any database is opened. If a later step throws, the catch below gives it
  // back, so a failed open does not keep the folder held.
  const letGo = holdFolder(root);
  try {
    const engine = await openFolder(root, options);
    followFolder(engine, letGo);
    return engine;
  } catch (error) {
    letGo();
    throw error;
  }
}

async function openFolder(root: string, options: EngineOptions): Promise<EngineState> {
  const meta = await prepareWorkspace(root);
  const history = openHistoryDb(root);
  const files = new FileStore(root, {
    ...(options.layout && { layout: options.layout }),
    ...(options.personalRoot && { personalRoot: options.personalRoot }),
  });
  // This has to finish before openIndex, which works on the same file store.
  await files.ensureLayout();
  const { indexDb, index } = await openIndex(root, files);
  const pluginPackages = new FolderStore(appFolder(root, PLUGINS_FOLDER));
  const themes = new FolderStore(appFolder(root, THEMES_FOLDER));
  // An embedder given in the options wins over meaningSearch; with neither, meaning is null.
  const semantic = options.embedder ? new SemanticIndex(indexDb, options.embedder, index.slowQueries) : null;
  // The fresh state is spread first so that the fields below override it. The defaults use ??, so
  // a renderDebounceMs of 0 stays 0 and only a missing one becomes 700.
  const engine: EngineState = {
    ...freshState(),
    root,
    meta,
    userActor: options.userActor,
    device: options.device,
    personalRoot: options.personalRoot ?? null,
    localAddresses: options.localAddresses ?? false,
    renderDebounceMs: options.renderDebounceMs ?? 700,
    files,
    pluginPackages,
    pluginData: new FolderStore(appFolder(root, PLUGIN_DATA_FOLDER)),
    themes,
    installs: installSourceStore(appFolder(root, INSTALLS_FILE), { plugins: pluginPackages, themes }),
    index,
    semantic,
    meaning: semantic ?? options.meaningSearch ?? null,
    checkpoints: new Checkpoints(history.db, { idleMs: options.checkpointIdleMs ?? 3000 }),
    shadows: new ShadowStore(root),
    trash: new Trash(root),
    recovery: new Recovery(root),
    movePlans: new MovePlans(root),
    opened: options.opened ?? memoryOpenedPages(),
    historySetAside: history.setAside,
  };
  announceHistory(engine);
  // Canvas writes left unfinalized are kept or dropped here, before a caller can add new history.
  await reconcileCanvasHistory(engine);
  return engine;
}

/** What changed while the folder was away is taken in when it is back. */
function followFolder(engine: EngineState, letGo: () => void): void {
  lookForFolder(engine, letGo);
  engine.events.on((event) => {
    if (event.type !== 'workspace.folder' || !event.there) return;
    // Nobody awaits this listener, so a failed rescan is logged here instead of becoming an
    // unhandled rejection.
    rescan(engine).catch((error: unknown) => console.error('the folder that is back could not be read', error));
  });
}

function announceHistory({ checkpoints, events }: EngineState): void {
  checkpoints.events.on(({ kind, checkpoint }) => {
    events.emit({ type: kind === 'created' ? 'checkpoint.created' : 'checkpoint.updated', checkpoint });
    const { status, pagePath, actor } = checkpoint;
    // An update to "applied" sends checkpoint.updated and then proposal.applied; a new checkpoint,
    // or any other status, sends the first event alone.
    if (kind === 'created' || (status !== 'applied' && status !== 'rejected')) return;
    events.emit({
      type: 'workspace.event',
      event: {
        event: `proposal.${status}`,
        at: new Date().toISOString(),
        path: pagePath,
        actor,
        detail: `A proposal for ${pagePath} was ${status}.`,
      },
    });
  });
}

/** Writes every open page and closes every open entry of the history. One page that fails keeps none of the others. */
export async function shutDownEngine(engine: EngineState): Promise<void> {
  clearTimeout(engine.changedOutside.timer);
  engine.semanticAbort?.abort();
  // The aborted backfill may reject, which is no failure of the shutdown; it is awaited so that it
  // has ended before the pages are written.
  await engine.semanticBackfill?.catch(() => undefined);
  const failures: unknown[] = [];
  // The loop runs over a copy, so a page that leaves the collection while it is finished cannot
  // disturb it.
  for (const document of Array.from(engine.pages.all)) {
    document.refCount = 0;
    // If two of five pages fail, the other three are still finished, and both errors are thrown
    // together at the end.
    await finish(engine, document).catch((error: unknown) => failures.push(error));
    cancelRender(document);
  }
  // This follows the pages, so that history entries made while finishing them are closed too.
  engine.checkpoints.flushAll();
  engine.historyUpdates.catchUp();
  engine.indexUpdates.catchUp();
  engine.folder.letGo();
  if (failures.length) throw new AggregateError(failures, 'not every open page could be written');
}
