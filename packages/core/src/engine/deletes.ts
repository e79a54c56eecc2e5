/*
 * Deletes pages, other files and whole folders, and creates folders. A delete settles whether the
 * content goes to the trash, stores the copy and notes the deletion in the checkpoints before the
 * file itself is removed and its path dropped from the index. Pages are removed under the path's
 * lock. A folder delete runs the page delete for its indexed pages, then takes the files that a
 * walk still finds, and removes the tree last. Meanwhile the folder's prefix stands in
 * `engine.foldersGoing`, which `goingWithFolder` reads.
 */
import { FILE_NOT_FOUND, isPagePath, RpcError, withoutTrailingSlash, type Actor } from '@corvelane/protocol';
import { isHugePage } from '../workspace/huge-pages.ts';
import { loadSettings } from '../workspace/settings.ts';
import { raisePageEvent, treeChanged } from './announce.ts';
import { discardDoc } from './live-documents.ts';
import { lockPath } from './locks.ts';
import type { EngineState } from './state.ts';
import { assertNameIsSafe, currentText, type Conversation } from './write-path.ts';

export interface DeleteOptions {
  /** To the trash, whatever the workspace's setting. */
  alwaysTrash?: boolean;
  /**
   * Leaves out the checkpoint note; the trash copy is made all the same and its id still returned.
   */
  history?: 'none';
  /** False within a folder's delete, which tells its own. */
  emit?: boolean;
}

export async function deleteGoesToTrash(engine: EngineState): Promise<boolean> {
  // Any value but 'permanent' means the trash, an unset one included.
  return (await loadSettings(engine.root)).files.deleteBehaviour !== 'permanent';
}

/** Keeps what goes, and notes who deleted it. Answers the trash entry's id. */
export async function trashAndNote(
  engine: EngineState,
  path: string,
  actor: Actor,
  what: { trash: boolean; text?: string | undefined; document?: Uint8Array | undefined; history?: 'none' | undefined },
): Promise<string | null> {
  const by = actor.displayName ?? actor.id;
  const { text, document } = what;
  let trashId: string | null = null;
  // The test is for undefined, not for empty: a page with the text '' is still stored as text with
  // its document. Without a text, the bytes are read from the disk, so the file must still stand
  // there.
  if (what.trash && text !== undefined) trashId = (await engine.trash.put(path, text, by, document)).id;
  else if (what.trash) trashId = (await engine.trash.putFile(path, await engine.files.readBinary(path), by)).id;
  if (what.history !== 'none') {
    engine.checkpoints.note(path, actor, {
      intent: 'delete',
      before: text ?? '',
      after: '',
      trashId: trashId ?? undefined,
    });
  }
  return trashId;
}

export async function pageDelete(
  engine: EngineState,
  path: string,
  actor: Actor,
  options: DeleteOptions = {},
): Promise<{ trashId: string | null }> {
  // A huge page that is not open is never read as text. It leaves `text` undefined, so
  // `trashAndNote` stores its bytes and notes an empty `before`.
  const text =
    !engine.openDocs.has(path) && isHugePage(engine.files, path) ? undefined : await currentText(engine, path);
  const open = engine.openDocs.get(path);
  // An open page's state is taken from memory, a closed one's from what was stored; null becomes
  // undefined, as `trashAndNote` expects.
  const document = open ? open.shadow.encode() : ((await engine.shadows.loadState(path)) ?? undefined);
  const trash = options.alwaysTrash || (await deleteGoesToTrash(engine));
  const trashId = await trashAndNote(engine, path, actor, { trash, text, document, history: options.history });
  const tags = await lockPath(engine, path, async () => {
    // Looked up again, since the page may have been opened or closed during the awaits above.
    const stillOpen = engine.openDocs.get(path);
    if (stillOpen) discardDoc(engine, stillOpen);
    // Has to be asked before the delete, so that a path where nothing stood is not marked as
    // deleted by the engine.
    const existed = await engine.files.exists(path);
    await engine.files.delete(path);
    if (existed) engine.selfDeletes.add(path);
    await engine.shadows.remove(path);
    engine.checkpoints.withdrawPending(path);
    // The tags are read before the index forgets the page, because the event raised after the lock
    // still carries them.
    const carried = engine.index.tagsOfPage(path);
    engine.index.removePage(path);
    return carried;
  });
  engine.semantic?.removePage(path);
  engine.opened.removed(path);
  raisePageEvent(engine, 'page.deleted', path, actor, tags);
  if (options.emit !== false) {
    engine.operations.emit({ kind: 'deleted', path });
    treeChanged(engine, [path]);
  }
  return { trashId };
}

export async function fileDelete(
  engine: EngineState,
  path: string,
  actor: Actor,
  options: DeleteOptions = {},
): Promise<{ trashId: string | null }> {
  const trash = options.alwaysTrash || (await deleteGoesToTrash(engine));
  const trashId = await trashAndNote(engine, path, actor, { trash, history: options.history });
  await engine.files.delete(path);
  await forgetFile(engine, path, actor);
  engine.operations.emit({ kind: 'deleted', path });
  treeChanged(engine, [path]);
  return { trashId };
}

/**
 * The bookkeeping after a file is gone, shared by `fileDelete` and the walk in `folderDelete`. Its
 * event carries no tags.
 */
async function forgetFile(engine: EngineState, path: string, actor: Actor): Promise<void> {
  engine.selfDeletes.add(path);
  engine.checkpoints.withdrawPending(path);
  engine.index.removePage(path);
  engine.semantic?.removePage(path);
  raisePageEvent(engine, 'page.deleted', path, actor);
}

/**
 * With `propose`, nothing is made on the disk: a checkpoint with empty texts stands for the
 * folder, and its id is returned. A folder made at once answers an empty id.
 */
export async function folderCreate(
  engine: EngineState,
  path: string,
  actor?: Actor,
  options: Conversation & { propose?: boolean | undefined } = {},
): Promise<{ checkpointId: string }> {
  assertNameIsSafe(path);
  if (await engine.files.exists(path)) throw new Error(`already exists: ${path}`);
  if (options.propose) {
    if (!actor) throw new Error('a proposed folder needs an actor');
    const { runId, threadId, toolCallId } = options;
    const stamps = { intent: 'create_folder' as const, threadId, toolCallId };
    return { checkpointId: engine.checkpoints.propose(path, actor, '', '', runId, stamps).id };
  }
  await engine.files.mkdirp(path);
  engine.operations.emit({ kind: 'created', path, folder: true });
  treeChanged(engine, [path]);
  return { checkpointId: '' };
}

/** Deletes a folder with everything in it; what no listing shows is kept in the trash as it is. */
export async function folderDelete(engine: EngineState, path: string, actor: Actor): Promise<{ trashedPages: number }> {
  if (!(await engine.files.exists(path))) {
    throw new RpcError(`folder not found: ${path}`, FILE_NOT_FOUND, { path });
  }
  // The slash keeps neighbours out: 'Notes/' matches 'Notes/a.md' but not 'Notes 2/a.md'.
  const prefix = `${withoutTrailingSlash(path)}/`;
  const pages = engine.index.allPagePaths().filter((page) => page.startsWith(prefix));
  engine.foldersGoing.add(prefix);
  try {
    for (const page of pages) await pageDelete(engine, page, actor, { emit: false });
    // The pages are gone by now, so this finds files that the index did not list as pages. They go
    // to the trash whatever the setting says.
    for (const { kind, path: file } of await engine.files.walk(path)) {
      if (kind !== 'file') continue;
      const text = isPagePath(file) ? { text: await engine.files.read(file) } : {};
      await trashAndNote(engine, file, actor, { trash: true, ...text });
      await engine.files.delete(file);
      await forgetFile(engine, file, actor);
    }
    // Must come before `deleteTree`, which would leave nothing to keep.
    await engine.trash.keepRemains(path, engine.files.abs(path));
    await engine.files.deleteTree(path);
    engine.operations.emit({ kind: 'deleted', path });
  } finally {
    // Runs after a failure too: some pages may already be gone, and a prefix left behind would
    // keep `goingWithFolder` true for the folder.
    engine.foldersGoing.delete(prefix);
    treeChanged(engine, [path, ...pages]);
  }
  return { trashedPages: pages.length };
}

export const goingWithFolder = (engine: EngineState, path: string): boolean =>
  [...engine.foldersGoing].some((prefix) => path.startsWith(prefix));
