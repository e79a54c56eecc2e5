/*
 * Carries a new text to a path without an open page and answers what was really written. A page's
 * text goes through its Yjs document first, so the file receives what that document reads as
 * afterwards; other text is taken as given. The document's state and a canvas's history entry are
 * dealt with before the file is in place, so a failed creation or canvas write has something to
 * take back. `writeThrough` calls this while it holds the path's lock, with `before` and
 * `standing` read under it.
 */
import { type Actor, type Checkpoint, isCanvasPath, isPagePath, parentPathOf } from '@corvelane/protocol';
import { encodeText } from '@corvelane/storage';
import { ORIGIN_AGENT, YjsShadowDoc } from '../../documents/shadow-doc.ts';
import { officeTargetFor, renderOffice } from '../../formats/index.ts';
import { markOwnWrite } from '../outside/own-changes.ts';
import { land, standAgain, went } from '../pages/adrift.ts';
import { isWritten, mergeOutsideText } from '../pages/render-page.ts';
import { staleOverwrite } from '../refusals.ts';
import { prepareAgain } from '../review/prepared-edits.ts';
import { type EngineState, stamp } from '../state.ts';
import { sceneChange } from './canvas-change.ts';
import type { DiskText } from './disk-text.ts';
import { replaceFile, SavedMeanwhile } from './replace-file.ts';
import { changeDocument, EditWouldWait, type TimedOptions } from './text-change.ts';

/**
 * `text` is what the document reads as, not necessarily the text asked for. Without `drawn` the
 * caller records the change itself, though not for a canvas.
 */
export type Written = { text: string; drawn?: Checkpoint | null };

/** Writes a file that no editor has open. */
export async function writeClosed(
  engine: EngineState,
  path: string,
  wanted: string,
  actor: Actor,
  options: TimedOptions,
  { before, standing }: { before: string; standing: DiskText | null },
): Promise<Written> {
  // An editor that has the name open without a file takes in the new one, with what was typed there, once it stands.
  const waiting = standing ? undefined : engine.pages.at.get(path);
  if (waiting) went(engine, waiting);
  const { text, state } = await throughDocument(engine, path, wanted, actor, options, { before, standing });
  const scene = isCanvasPath(path)
    ? await sceneChange(path, before, text, actor, options.checkpoint === 'immediate')
    : null;
  const drawn = scene
    ? engine.checkpoints.recordCanvasWrite(path, actor, scene.body, options.runId, options, scene.witness)
    : null;
  try {
    const office = officeTargetFor(path);
    // A file that stands keeps its encoding whatever the options ask; only a new one takes theirs,
    // and utf-8 if they name none.
    const encoding = standing?.encoding ?? options.encoding ?? 'utf-8';
    const content = office ? await renderOffice(office, text) : encodeText(text, encoding);
    const mark = (): void => markOwnWrite(engine, path, text, actor);
    if (options.create) {
      if (state) await engine.shadows.saveState(path, state);
      mark();
      await engine.files.mkdirp(parentPathOf(path));
      await engine.files.writeNew(path, content);
    } else {
      // `over` is the text seen before. If the disk says "b" just before the swap where this says
      // "a", `SavedMeanwhile` ends the write and becomes the usual stale refusal below.
      await replaceFile(engine, path, { content, state, over: standing?.text ?? null }, mark);
    }
  } catch (error) {
    if (drawn) engine.checkpoints.discard(drawn.id);
    if (options.create) await abandonCreate(engine, path);
    if (waiting) standAgain(engine, waiting);
    throw error instanceof SavedMeanwhile ? staleOverwrite(path) : error;
  }
  if (isPagePath(path)) takeInNewFile(engine, path, text, options.document && state);
  return { text, drawn };
}

/** An editor may have waited for a file at this name: with the page that comes back, or with another one. */
function takeInNewFile(engine: EngineState, path: string, text: string, restored: Uint8Array | undefined): void {
  const waiting = land(engine, path);
  if (!waiting) return;
  // Yjs keeps the insertions of both sides, so joining documents without a shared history would
  // double the text. Related ones take the state as an update; otherwise only the text is merged.
  if (restored && waiting.shadow.isRelatedTo(restored)) {
    isWritten(engine, waiting, text, restored);
    waiting.shadow.applyEdit(restored, ORIGIN_AGENT, stamp(engine));
  } else {
    mergeOutsideText(engine, waiting, text);
  }
}

/** A closed page's text passes through its document; the answer is what the document then holds, and its state. */
async function throughDocument(
  engine: EngineState,
  path: string,
  text: string,
  actor: Actor,
  options: TimedOptions,
  { before, standing }: { before: string; standing: DiskText | null },
): Promise<{ text: string; state?: Uint8Array }> {
  if (!isPagePath(path)) return { text };
  const { doc, fresh } = standing
    ? await engine.shadows.open(path, before)
    : {
        doc: options.document ? YjsShadowDoc.fromState(options.document) : YjsShadowDoc.empty(),
        fresh: !options.document,
      };
  try {
    if (options.edit && doc.wouldHold(options.edit)) {
      // The new document is saved although the write is refused: `destroy` below would otherwise
      // lose the preparation just made on it.
      if (fresh) {
        prepareAgain(engine, path, doc);
        await engine.shadows.saveState(path, doc.encode());
      }
      throw new EditWouldWait();
    }
    changeDocument(engine, doc, text, actor, options);
    if (fresh && !options.edit) prepareAgain(engine, path, doc, options.writtenAt);
    return { text: doc.text(), state: doc.encode() };
  } finally {
    doc.destroy();
  }
}

/** A new name that somebody else took first: nothing of the write may stay behind. */
async function abandonCreate(engine: EngineState, path: string): Promise<void> {
  engine.own.texts.delete(path);
  engine.own.files.delete(path);
  engine.own.lastWriters.delete(path);
  // A page registered under the name by now keeps its saved document.
  if (!engine.pages.at.has(path)) await engine.shadows.remove(path);
}
