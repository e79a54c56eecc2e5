import { errorCode, EXTERNAL_ACTOR, UNREADABLE_FILE, WORKSPACE_MISSING, type Actor } from '@corvelane/protocol';
import type { PagePlace } from '@corvelane/protocol/ipc/doc-channel';
import { encodeText } from '@corvelane/storage';
import { FileMirror } from '../../documents/file-mirror.ts';
import { ORIGIN_EXTERNAL } from '../../documents/shadow-doc.ts';
import { raisePageEvent, treeChanged } from '../announce.ts';
import { assertFolder } from '../folder-there.ts';
import { indexDocument } from '../indexing.ts';
import { lockPath } from '../locks.ts';
import { markOwnWrite } from '../outside/own-changes.ts';
import { stamp, type EngineState, type LiveDocument } from '../state.ts';
import { diskText, fileAt, folderOf } from '../writing/disk-text.ts';
import { replaceFile, SavedMeanwhile } from '../writing/replace-file.ts';
import { tellPlace, went } from './adrift.ts';
import { scheduleRender, standsAt, tryAgainLater } from './open-pages.ts';

/** Writes an open page to its file, wherever it stands by then. */
export async function renderToDisk(engine: EngineState, document: LiveDocument): Promise<void> {
  let path = standsAt(engine, document);
  while (path !== null) {
    const at: string = path;
    path = await lockPath(engine, at, () => renderStep(engine, at, document));
  }
}

/** Answers where the document is still to be written, and nothing when it is written or has no file. */
async function renderStep(engine: EngineState, path: string, document: LiveDocument): Promise<string | null> {
  if (engine.pages.at.get(path) !== document) return standsAt(engine, document);
  if (!(await writeOpenPage(engine, path, document))) return null;
  const known = engine.index.knownMtime(path) !== null;
  indexDocument(engine, path, document.mirror.text);
  if (!known) treeChanged(engine, [path]);
  raisePageEvent(engine, known ? 'page.changed' : 'page.created', path, engine.userActor);
  return null;
}

/**
 * Brings an open page's file to what the page says, under the path's lock. Another program may have saved the file since
 * the watcher last looked, or save it meanwhile: its text is merged, never written over. Answers whether the file got a new
 * text; a page whose file is gone gets none.
 */
export async function writeOpenPage(
  engine: EngineState,
  path: string,
  document: LiveDocument,
  writer?: Actor,
): Promise<boolean> {
  assertFolder(engine);
  for (;;) {
    const standing = diskText(engine, path);
    if (!standing && !document.makesFile) {
      went(engine, document);
      return false;
    }
    if (standing) mergeOutsideText(engine, document, standing.text);
    const { text, state } = takeForDisk(document);
    const over = standing?.text ?? null;
    try {
      if (over === text) await saveDocument(engine, path, state);
      else {
        const content = encodeText(text, standing?.encoding ?? 'utf-8');
        await replaceFile(engine, path, { content, state, over }, () => markOwnWrite(engine, path, text, writer));
      }
      isWritten(engine, document, text, state);
      return over !== text;
    } catch (error) {
      if (!(error instanceof SavedMeanwhile)) throw error;
    }
  }
}

/** The text is in its file already, so that a full disk does no harm. */
async function saveDocument(engine: EngineState, path: string, state: Uint8Array): Promise<void> {
  await engine.shadows
    .saveState(path, state)
    .catch((error: unknown) => console.error(`the document of ${path} could not be saved`, error));
}

/** A document's text and state in one step: typing that comes while the write is under way is in neither. */
function takeForDisk(document: LiveDocument): { text: string; state: Uint8Array } {
  document.unwrittenSince = null;
  return { text: document.shadow.text(), state: document.shadow.encode() };
}

/** The page's file says this now, made from this state of the document. */
export function isWritten(engine: EngineState, document: LiveDocument, text: string, state: Uint8Array): void {
  document.mirror = new FileMirror(text, state);
  document.file = fileAt(engine, document.path);
  document.folder = folderOf(engine, document.path);
  document.makesFile = false;
  announceOnDisk(engine, document, text);
  tellPlace(engine, document, 'here');
}

/**
 * Takes a text that another program wrote into the open page. The difference is taken against the file as it was last
 * known, so what the person typed since stays. Answers whether the file had changed.
 */
export function mergeOutsideText(engine: EngineState, document: LiveDocument, text: string): boolean {
  const { shadow, mirror, path } = document;
  if (mirror.text === text) return false;
  const before = shadow.text();
  if (before === text) {
    // The same text reached the file another way; taking it as an edit would hold it twice.
    document.mirror = FileMirror.of(shadow);
    announceOnDisk(engine, document, text);
    return true;
  }
  const read = mirror.reading(text);
  document.mirror = read.mirror;
  shadow.applyEdit(read.edit, ORIGIN_EXTERNAL, stamp(engine, EXTERNAL_ACTOR));
  announceOnDisk(engine, document, text);
  const after = shadow.text();
  if (after !== before) {
    engine.checkpoints.record(path, EXTERNAL_ACTOR, before, after);
    engine.checkpoints.flush(path, EXTERNAL_ACTOR);
  }
  if (after !== text) scheduleRender(engine, document);
  return true;
}

function announceOnDisk({ docOnDisk }: EngineState, { path, shadow }: LiveDocument, text: string): void {
  docOnDisk.emit({ path, shadow, text });
}

const REASONS: Readonly<Record<string, PagePlace>> = {
  ENOSPC: 'full',
  EDQUOT: 'full',
  EROFS: 'read-only',
  EACCES: 'read-only',
  EPERM: 'read-only',
  [UNREADABLE_FILE]: 'unreadable',
};

/** Editors are told why their text is in no file. It is tried again until it is. */
export function couldNotWrite(engine: EngineState, document: LiveDocument, error: unknown): void {
  const code = errorCode(error) ?? '';
  const reason = REASONS[code] ?? 'unwritable';
  if (document.place !== reason) console.error(`${document.path} could not be written`, error);
  // That the folder is missing is said for all pages.
  if (code !== WORKSPACE_MISSING && standsAt(engine, document) !== null) tellPlace(engine, document, reason);
  tryAgainLater(document);
}
