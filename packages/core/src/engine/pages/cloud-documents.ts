import { isPagePath } from '@corvelane/protocol';
import { encodeText } from '@corvelane/storage';
import { YjsShadowDoc } from '../../documents/shadow-doc.ts';
import { assertFolder } from '../folder-there.ts';
import { indexMeaning } from '../indexing.ts';
import { lockPath } from '../locks.ts';
import { announceTaken } from '../outside/outside-changes.ts';
import { markOwnWrite } from '../outside/own-changes.ts';
import { prepareAgain } from '../review/prepared-edits.ts';
import type { EngineState } from '../state.ts';
import { readFinished, replaceFile, SavedMeanwhile } from '../writing/replace-file.ts';
import { land } from './adrift.ts';

/**
 * Takes the cloud's document and text of a closed page; an open one's come through its live document. With `over` only in
 * place of that text, or of nothing. Answers whether the page was taken.
 */
export async function ingestCloudState(
  engine: EngineState,
  path: string,
  state: Uint8Array,
  over?: string | null,
): Promise<boolean> {
  if (!isPagePath(path)) throw new Error(`${path} is not a page`);
  return lockPath(engine, path, async () => {
    assertFolder(engine);
    const standing = await readFinished(engine, path);
    const before = standing?.text ?? null;
    if (land(engine, path) || (over !== undefined && over !== before)) return false;
    const text = takeClosed(engine, path, state);
    const content = encodeText(text, standing?.encoding ?? 'utf-8');
    const document = standing && (await engine.shadows.loadState(path));
    try {
      await replaceFile(engine, path, { content, state, over: before }, () => markOwnWrite(engine, path, text));
    } catch (error) {
      if (!(error instanceof SavedMeanwhile)) throw error;
      // Beside the cloud's document, the file would pass for an edit that takes the cloud's words out.
      if (document) await engine.shadows.saveState(path, document);
      else await engine.shadows.remove(path);
      return false;
    }
    announceTaken(engine, path, text, false);
    indexMeaning(engine, path, text);
    return true;
  });
}

/** Takes the cloud's document of a closed page that reads the same here; the file stays as it is. */
export async function takeCloudDocument(engine: EngineState, path: string, state: Uint8Array): Promise<boolean> {
  return lockPath(engine, path, async () => {
    const standing = await readFinished(engine, path);
    if (land(engine, path) || standing?.text !== YjsShadowDoc.textOf(state)) return false;
    takeClosed(engine, path, state);
    await engine.shadows.saveState(path, state);
    return true;
  });
}

/** The proposals made here were prepared on the document that the cloud's replaces. Answers the cloud's text. */
function takeClosed(engine: EngineState, path: string, state: Uint8Array): string {
  const document = YjsShadowDoc.fromState(state);
  try {
    prepareAgain(engine, path, document);
    return document.text();
  } finally {
    document.destroy();
  }
}

export async function savedDocument(engine: EngineState, path: string): Promise<Uint8Array | null> {
  const kept = engine.left.get(path);
  return kept ? kept.document : engine.shadows.loadState(path);
}

export const hasSavedDocument = async (engine: EngineState, path: string): Promise<boolean> =>
  (await savedDocument(engine, path)) !== null;
