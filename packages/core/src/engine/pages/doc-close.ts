import { FILE_NOT_FOUND, RpcError } from '@corvelane/protocol';
import { assertFolder } from '../folder-there.ts';
import type { EngineState, LiveDocument } from '../state.ts';
import { cancelRender, liveDoc, standsAt } from './open-pages.ts';
import { couldNotWrite, renderToDisk } from './render-page.ts';

/**
 * Ends one editor's use of a page. Answers when the text is in its file, or in the trash, whose entry it then names;
 * otherwise it fails, and the editor keeps the text. With `discard` nothing is written: the text never arrived, and an
 * empty file would stand for the real page.
 */
export async function docClose(
  engine: EngineState,
  reference: string,
  { discard = false }: { discard?: boolean } = {},
): Promise<{ trashed?: string }> {
  const document = liveDoc(engine, reference);
  if (!document) return {};
  engine.pages.byHandle.delete(reference);
  document.refCount -= 1;
  if (discard) {
    discardUnused(engine, document);
    return {};
  }
  return settle(engine, document);
}

async function settle(engine: EngineState, document: LiveDocument): Promise<{ trashed?: string }> {
  try {
    if (document.refCount <= 0) return await finish(engine, document);
    await renderToDisk(engine, document);
  } catch (error) {
    couldNotWrite(engine, document, error);
    throw error;
  }
  if (standsAt(engine, document) === null) throw new RpcError(`${document.path} has no file`, FILE_NOT_FOUND);
  return {};
}

/** For the timer of a page, which may run when its last editor is gone. */
export function writeWhenDue(engine: EngineState, document: LiveDocument): void {
  const writing = document.refCount > 0 ? renderToDisk(engine, document) : finish(engine, document);
  writing.catch((error: unknown) => couldNotWrite(engine, document, error));
}

/** Its last editor is gone: the text goes to its file, or to the trash when it has none. */
export async function finish(engine: EngineState, document: LiveDocument): Promise<{ trashed?: string }> {
  cancelRender(document);
  document.closings += 1;
  const kept = await keepText(engine, document).finally(() => (document.closings -= 1));
  // Somebody may have opened it again meanwhile, and even closed it: then what was typed there is still on its way.
  if (!kept || isUsed(document) || document.isOver) return {};
  // Or its file may be back.
  if (kept.isAdrift && standsAt(engine, document) !== null) return finish(engine, document);
  discardDoc(engine, document);
  return kept.trashed === null ? {} : { trashed: kept.trashed };
}

/** Answers nothing when the page has an editor again, who looks after it. */
async function keepText(
  engine: EngineState,
  document: LiveDocument,
): Promise<{ isAdrift: boolean; trashed: string | null } | null> {
  // Twice: the second writes what reached the document during the first.
  await renderToDisk(engine, document);
  await renderToDisk(engine, document);
  if (document.refCount > 0 || document.isOver) return null;
  engine.checkpoints.flushAll();
  const isAdrift = standsAt(engine, document) === null;
  return { isAdrift, trashed: isAdrift ? await keepInTrash(engine, document) : null };
}

/** The entry that holds the page's text; null when there is none to keep, or it was deleted for good as it reads now. */
async function keepInTrash(engine: EngineState, document: LiveDocument): Promise<string | null> {
  const { path, shadow, deleted } = document;
  const text = shadow.text();
  if (deleted?.text === text) return deleted.trashId;
  if (text === '') return null;
  assertFolder(engine);
  const newest = (await engine.trash.list()).find((entry) => entry.originalPath === path);
  if (newest && (await engine.trash.read(newest.id))?.text === text) return newest.id;
  const { id, displayName } = engine.userActor;
  return (await engine.trash.put(path, text, displayName ?? id, shadow.encode())).id;
}

const isUsed = ({ refCount, closings }: LiveDocument): boolean => refCount > 0 || closings > 0;

/** For a page that was opened in vain. One that has editors, or is being closed, holds text that is still to be written. */
export function discardUnused(engine: EngineState, document: LiveDocument): void {
  if (!isUsed(document)) discardDoc(engine, document);
}

/** The one way out of memory for a page. */
function discardDoc(engine: EngineState, document: LiveDocument): void {
  if (document.isOver) return;
  const { at, adrift, all, byHandle } = engine.pages;
  const { path, shadow } = document;
  document.isOver = true;
  cancelRender(document);
  if (document.place !== 'gone') engine.documents.emit({ kind: 'closed', path, shadow });
  document.unsubscribe();
  for (const pages of [at, adrift]) if (pages.get(path) === document) pages.delete(path);
  all.delete(document);
  for (const [handle, named] of byHandle) if (named === document) byHandle.delete(handle);
  shadow.destroy();
}
