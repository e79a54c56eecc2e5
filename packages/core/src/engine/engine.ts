/*
 * Gathers the operations that the engine's modules export as plain functions taking the engine
 * state first, and turns them into methods of one object per open folder. Opening makes the state,
 * ties every function in the table to it, and puts the results on that same state object. A caller
 * can therefore read the fields and call the operations through one reference, and both see the
 * same data. The types are derived from the table, so an operation is added by one entry there and
 * nowhere else.
 */
import { resumeInterruptedMoves } from '../moves/carry-out.ts';
import { holdNames } from '../moves/names.ts';
import * as renames from '../moves/renames.ts';
import { startSemanticBackfill, rebuildSemantic, search, searchStatus } from '../search/workspace-search.ts';
import * as deletes from './deleting/deletes.ts';
import * as trashBin from './deleting/trash-bin.ts';
import { folderIsThere } from './folder-there.ts';
import * as locks from './locks.ts';
import { openEngine, shutDownEngine } from './open.ts';
import * as outside from './outside/outside-changes.ts';
import { writerOf } from './outside/own-changes.ts';
import * as adrift from './pages/adrift.ts';
import * as cloudDocuments from './pages/cloud-documents.ts';
import { docClose } from './pages/doc-close.ts';
import { docOpen } from './pages/doc-open.ts';
import * as openPages from './pages/open-pages.ts';
import * as reads from './reads.ts';
import * as proposals from './review/proposals.ts';
import { restoreCheckpoint, undoCheckpoint } from './review/restoring.ts';
import { stamp, type EngineOptions, type EngineState } from './state.ts';
import * as unread from './unread.ts';
import * as fileWrites from './writing/file-writes.ts';
import * as pageWrites from './writing/page-writes.ts';

/**
 * The rest is `never[]` because parameters are compared in reverse: a function with whatever
 * further parameters fits, while one whose first parameter cannot take the state is refused by
 * `satisfies`.
 */
type OnEngine = Record<string, (engine: EngineState, ...rest: never[]) => unknown>;
/**
 * Takes the state off the front of each signature and keeps the rest. An operation `(engine, path,
 * seed?) => Promise<X>` becomes `(path, seed?) => Promise<X>`. An overloaded function would keep
 * only its last signature here.
 */
type Bound<Operations extends OnEngine> = {
  readonly [Name in keyof Operations]: Operations[Name] extends (
    engine: EngineState,
    ...rest: infer Rest
  ) => infer Result
    ? (...rest: Rest) => Result
    : never;
};

/** What can be done with an open folder; each operation is told in the file of its concern. */
const operations = {
  shutdown: shutDownEngine,
  stamp,
  writerOf,
  lockPaths: locks.lockPaths,
  whileNothingMoves: locks.whileNothingMoves,

  tree: reads.tree,
  pageMeta: reads.pageMeta,
  pageRead: reads.pageRead,
  pageFrontmatter: reads.pageFrontmatter,
  frontmatterUnder: reads.frontmatterUnder,
  memories: reads.memories,
  folderAgentNotes: reads.folderAgentNotes,
  backlinks: reads.backlinks,
  artifactRead: reads.artifactRead,
  artifactStateRead: reads.artifactStateRead,
  artifactFetch: reads.artifactFetch,
  fileRead: reads.fileRead,
  fileExtract: reads.fileExtract,

  pageWrite: pageWrites.pageWrite,
  pageCreate: pageWrites.pageCreate,
  pageChange: pageWrites.pageChange,
  pagePatchFrontmatter: pageWrites.pagePatchFrontmatter,
  fileWrite: fileWrites.fileWrite,
  artifactWrite: fileWrites.artifactWrite,
  artifactStateWrite: fileWrites.artifactStateWrite,
  fileWriteBinary: fileWrites.fileWriteBinary,
  fileTake: fileWrites.fileTake,
  attachmentWrite: fileWrites.attachmentWrite,
  fileAdd: fileWrites.fileAdd,
  importFiles: fileWrites.importFiles,

  docOpen,
  docClose,
  docHandle: openPages.docHandle,
  liveDoc: openPages.liveDoc,
  openDocuments: openPages.openDocuments,
  adoptAwareness: openPages.adoptAwareness,
  putBack: adrift.putBack,

  pageRename: renames.pageRename,
  folderRename: renames.folderRename,
  fileRename: renames.fileRename,
  resumeInterruptedMoves,
  holdNames,
  folderCreate: deletes.folderCreate,
  folderDelete: deletes.folderDelete,
  pageDelete: deletes.pageDelete,
  fileDelete: deletes.fileDelete,
  goingWithFolder: deletes.goingWithFolder,

  trashList: trashBin.trashList,
  trashSettle: trashBin.trashSettle,
  trashRestore: trashBin.trashRestore,
  trashRestoreFromCloud: trashBin.trashRestoreFromCloud,
  trashEmpty: trashBin.trashEmpty,
  markOpened: unread.markOpened,
  adoptOpened: unread.adoptOpened,
  unread: unread.unread,
  readPages: unread.readPages,
  pageDuplicate: pageWrites.pageDuplicate,

  proposeDelete: proposals.proposeDelete,
  previewCheckpoint: proposals.previewCheckpoint,
  applyCheckpoint: proposals.applyCheckpoint,
  reapplyCheckpoint: proposals.reapplyCheckpoint,
  rejectCheckpoint: proposals.rejectCheckpoint,
  restoreCheckpoint,
  undoCheckpoint,

  ingestExternalChange: outside.ingestExternalChange,
  ingestExternalDelete: outside.ingestExternalDelete,
  ingestExternalMove: outside.ingestExternalMove,
  ingestCloudState: cloudDocuments.ingestCloudState,
  takeCloudDocument: cloudDocuments.takeCloudDocument,
  savedDocument: cloudDocuments.savedDocument,
  hasSavedDocument: cloudDocuments.hasSavedDocument,
  followOutsideMoves: outside.followOutsideMoves,
  rescan: outside.rescan,
  folderIsThere,
  believeEmptied: outside.believeEmptied,

  search,
  searchStatus,
  rebuildSemantic,
  startSemanticBackfill,
} satisfies OnEngine;

/** One open folder: its state, which services read directly, and what can be done with it. */
export type Engine = EngineState & Bound<typeof operations>;

/**
 * A value beside the type of the same name, so one import serves both for opening and for
 * annotating.
 */
export const Engine = {
  // A failure to open rejects before anything is bound, so nobody holds a half-made engine.
  async open(root: string, options: EngineOptions): Promise<Engine> {
    const state = await openEngine(root, options);
    // Each wrapper holds the state by closure and not through `this`, so a method may be passed
    // around on its own. It hands back the operation's own result: what throws at once still
    // throws at once, and a promise stays that promise.
    const bound = Object.entries<OnEngine[string]>(operations).map(([name, operation]) => [
      name,
      (...rest: never[]) => operation(state, ...rest),
    ]);
    // Assigns onto the state and not onto a copy, so what an operation changes in the state shows
    // on the engine too. An operation named like a state field would silently replace that field,
    // so the names must differ. The cast is needed since `Object.fromEntries` forgets which name
    // has which signature.
    return Object.assign(state, Object.fromEntries(bound)) as Engine;
  },
};
