/*
 * Deletes pages, files and folders, and creates folders, keeping trash, disk and history in step.
 * Every delete passes through `trashAndDelete`, which stores the copy first, removes the file
 * second and notes the history last, so a failed removal can be taken back. A page's final text is
 * settled by `lastForm` under the path's lock, and the open page, the index and the pending
 * checkpoints are cleared before the lock is released. A folder delete works through its pages and
 * then its remaining files, a few at a time, before it keeps the rest and removes the tree.
 */
import { FILE_NOT_FOUND, isPagePath, RpcError, withoutTrailingSlash, type Actor } from '@corvelane/protocol';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import type { TextEncoding } from '@corvelane/protocol/util/file-text';
import { encodeText } from '@corvelane/storage';
import type { Conversation } from '../../history/change-groups.ts';
import { isHugePage } from '../../workspace/huge-pages.ts';
import { loadSettings } from '../../workspace/settings.ts';
import { raisePageEvent, treeChanged } from '../announce.ts';
import { assertFolder } from '../folder-there.ts';
import { lockPath } from '../locks.ts';
import { forget, land, unlist, went } from '../pages/adrift.ts';
import { mergeOutsideText } from '../pages/render-page.ts';
import { assertNameIsSafe } from '../refusals.ts';
import type { EngineState } from '../state.ts';
import { diskText } from '../writing/disk-text.ts';
import { readFinished } from '../writing/replace-file.ts';
import { PAGES_AT_ONCE } from '../writing/write-path.ts';

interface DeleteOptions {
  /** To the trash, whatever the workspace's setting. */
  alwaysTrash?: boolean;
  /**
   * Leaves out the history note; the trash copy does not depend on it.
   */
  history?: 'none';
  /** False within a folder's delete, which tells its own. */
  emit?: boolean;
}

export async function deleteGoesToTrash(engine: EngineState): Promise<boolean> {
  return (await loadSettings(engine.root)).files.deleteBehaviour !== 'permanent';
}

/**
 * What `trashAndDelete` needs to know of the thing that goes. Without a `page`, the trash takes
 * the file from its path on the disk.
 */
interface Going {
  /** Of a page; anything else goes as the bytes that it is. */
  page?: { text: string; encoding: TextEncoding; document: Uint8Array | undefined } | undefined;
  trash: boolean;
  history?: 'none' | undefined;
}

/** Keeps what goes, takes it away, and notes who deleted it. Answers the trash entry's id. */
async function trashAndDelete(
  engine: EngineState,
  path: string,
  actor: Actor,
  { page, trash, history }: Going,
): Promise<string | null> {
  // Comes before the copy and the delete, so a throw here leaves both undone.
  assertFolder(engine);
  const trashId = trash ? await putInTrash(engine, path, actor, page) : null;
  try {
    await engine.files.delete(path);
  } catch (error) {
    // The file was not deleted, so its copy must not stay listed in the trash. The caller still
    // gets the error from the delete.
    if (trashId !== null) await engine.trash.drop(trashId);
    throw error;
  }
  if (history !== 'none') {
    // Reached only once the file is gone, so a failed delete leaves no history entry. A file
    // without page text is noted with an empty `before`, and `trashId` is then the way back to its
    // content.
    engine.historyUpdates.add(`the history of ${path}`, () =>
      engine.checkpoints.note(path, actor, {
        intent: 'delete',
        before: page?.text ?? '',
        after: '',
        trashId: trashId ?? undefined,
      }),
    );
  }
  return trashId;
}

const nameOf = (actor: Actor): string => actor.displayName ?? actor.id;

async function putInTrash(engine: EngineState, path: string, actor: Actor, page: Going['page']): Promise<string> {
  const by = nameOf(actor);
  // The text is turned back into bytes in the encoding it was read with, so the trash keeps the
  // page as its file had it.
  if (page) return (await engine.trash.put(path, encodeText(page.text, page.encoding), by, page.document)).id;
  await engine.files.land(path);
  return (await engine.trash.putFile(path, engine.files.abs(path), by)).id;
}

export async function pageDelete(
  engine: EngineState,
  path: string,
  actor: Actor,
  options: DeleteOptions = {},
): Promise<{ trashId: string | null }> {
  const trash = options.alwaysTrash || (await deleteGoesToTrash(engine));
  await engine.files.land(path);
  // What goes to the trash is what is deleted: nobody writes the page between the two.
  const { trashId, tags } = await lockPath(engine, path, async () => {
    // The order matters: the last text is read while the file still stands, and `existed` would be
    // false if it were asked after the delete.
    const page = await lastForm(engine, path);
    const existed = await engine.files.exists(path);
    const entry = await trashAndDelete(engine, path, actor, { page, trash, history: options.history });
    if (existed) engine.own.deletes.add(path);
    const open = engine.pages.at.get(path);
    if (open) {
      // The open page is given its last text and its trash entry before `went` receives it.
      open.deleted = { text: page?.text ?? '', trashId: entry };
      went(engine, open);
    }
    // Read before `unlist`, since the event after the lock carries the tags the page had.
    const carried = engine.index.tagsOfPage(path);
    unlist(engine, path);
    await forget(engine, path, engine.checkpoints.pendingOn(path));
    return { trashId: entry, tags: carried };
  });
  raisePageEvent(engine, 'page.deleted', path, actor, tags);
  if (options.emit !== false) {
    engine.operations.emit({ kind: 'deleted', path });
    treeChanged(engine, [path]);
  }
  return { trashId };
}

/** What a page says and is, with what another program saved just now. Nothing for one too large to be a document. */
async function lastForm(engine: EngineState, path: string): Promise<Going['page']> {
  // For an open page nothing is awaited from here to the return, so no typing can come between
  // reading the disk, merging it and encoding the document.
  const open = land(engine, path);
  if (!open && isHugePage(engine.files, path)) return undefined;
  const standing = open ? diskText(engine, path) : await readFinished(engine, path);
  const { text, encoding } = standing ?? { text: '', encoding: 'utf-8' };
  if (!open) return { text, encoding, document: (await engine.shadows.loadState(path)) ?? undefined };
  if (standing) mergeOutsideText(engine, open, text);
  // Taken from the document after the merge, so it holds both what was typed and what was saved
  // from outside.
  return { text: open.shadow.text(), encoding, document: open.shadow.encode() };
}

export async function fileDelete(
  engine: EngineState,
  path: string,
  actor: Actor,
  options: DeleteOptions = {},
): Promise<{ trashId: string | null }> {
  const trash = options.alwaysTrash || (await deleteGoesToTrash(engine));
  const trashId = await trashAndDelete(engine, path, actor, { trash, history: options.history });
  await forgetFile(engine, path, actor);
  engine.operations.emit({ kind: 'deleted', path });
  treeChanged(engine, [path]);
  return { trashId };
}

/**
 * Called once the file is gone, by `fileDelete` and for each leftover file of a folder. The event
 * goes out after the index and the pending checkpoints are done with the path.
 */
async function forgetFile(engine: EngineState, path: string, actor: Actor): Promise<void> {
  engine.own.deletes.add(path);
  unlist(engine, path);
  await forget(engine, path, engine.checkpoints.pendingOn(path));
  raisePageEvent(engine, 'page.deleted', path, actor);
}

export async function folderCreate(
  engine: EngineState,
  path: string,
  actor?: Actor,
  options: Conversation & { propose?: boolean | undefined } = {},
): Promise<{ checkpointId: string }> {
  assertNameIsSafe(path);
  assertFolder(engine);
  if (await engine.files.exists(path)) throw new Error(`already exists: ${path}`);
  // A proposal also has to pass the checks above, but makes no folder: the checkpoint has empty
  // texts and is told apart by its intent. Only this way returns a checkpoint id that is not
  // empty.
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
export async function folderDelete(
  engine: EngineState,
  path: string,
  actor: Actor,
  options: Pick<DeleteOptions, 'alwaysTrash'> = {},
): Promise<{ trashedPages: number }> {
  if (!(await engine.files.exists(path))) {
    throw new RpcError(`folder not found: ${path}`, FILE_NOT_FOUND, { path });
  }
  // Ends in exactly one slash, so deleting 'Notes' leaves 'Notes 2/a.md' alone.
  const prefix = `${withoutTrailingSlash(path)}/`;
  const pages = engine.index.allPagePaths().filter((page) => page.startsWith(prefix));
  engine.foldersGoing.add(prefix);
  try {
    await fewAtATime(pages, PAGES_AT_ONCE, (page) => pageDelete(engine, page, actor, { ...options, emit: false }));
    // Walked after the page deletes have finished, so no page is handled twice. Folders are left
    // out here and go with the tree.
    const files = (await engine.files.walk(path)).filter(({ kind }) => kind === 'file');
    await fewAtATime(files, PAGES_AT_ONCE, async ({ path: file }) => {
      const page = isPagePath(file) ? await lastForm(engine, file) : undefined;
      // Always to the trash, unlike the indexed pages, which follow the option or the setting.
      await trashAndDelete(engine, file, actor, { page, trash: true });
      await forgetFile(engine, file, actor);
    });
    // True when neither a page nor a listed file was found: a folder holding just '.git/HEAD'
    // gives 0 + 0, so what remains is all there is to bring back.
    const isAll = pages.length + files.length === 0;
    await engine.trash.keepRemains(path, engine.files.abs(path), { isAll, deletedBy: nameOf(actor) });
    await engine.files.deleteTree(path);
    engine.operations.emit({ kind: 'deleted', path });
  } finally {
    // Also after a failure, when part of the folder may be gone and the tree has to be told.
    engine.foldersGoing.delete(prefix);
    treeChanged(engine, [path, ...pages]);
  }
  return { trashedPages: pages.length };
}

/**
 * True for paths below a folder that is being deleted, not for the folder's own path, which lacks
 * the closing slash.
 */
export const goingWithFolder = (engine: EngineState, path: string): boolean =>
  [...engine.foldersGoing].some((prefix) => path.startsWith(prefix));
