import { type Actor, type Checkpoint, isCanvasPath, isDocumentPath, isPagePath } from '@corvelane/protocol';
import { NameTaken } from '@corvelane/storage';
import { officeTargetFor } from '../../formats/index.ts';
import { refuseHugePage } from '../../workspace/huge-pages.ts';
import { pageChanged, raisePageEvent, treeChanged } from '../announce.ts';
import { assertFolder } from '../folder-there.ts';
import { indexDocument, indexMeaning } from '../indexing.ts';
import { lockPath } from '../locks.ts';
import { land } from '../pages/adrift.ts';
import { cancelRender, scheduleRender, standsAt } from '../pages/open-pages.ts';
import { mergeOutsideText, writeOpenPage } from '../pages/render-page.ts';
import { assertNameIsSafe, staleOverwrite } from '../refusals.ts';
import type { EngineState, LiveDocument } from '../state.ts';
import { writeClosed, type Written } from './closed-write.ts';
import { currentText, diskText } from './disk-text.ts';
import { readFinished } from './replace-file.ts';
import { changeDocument, EditWouldWait, type TimedOptions, type WriteThroughOptions } from './text-change.ts';

/** As many pages as the disk can sync together. */
export const PAGES_AT_ONCE = 16;

/**
 * The one road to a text file. Under the path's lock it checks the name and the caller's base, takes the page's document
 * along, writes the file, and tells indexes, history and windows.
 */
export async function writeThrough(
  engine: EngineState,
  path: string,
  text: string,
  actor: Actor,
  options: WriteThroughOptions = {},
): Promise<Checkpoint | null> {
  await engine.files.land(path);
  try {
    return await lockPath(engine, path, () => writeLocked(engine, path, text, actor, options));
  } catch (error) {
    // The write took the place of the page's pending render; what was typed before it still has to reach the file.
    const open = engine.pages.at.get(path);
    if (open) scheduleRender(engine, open);
    throw error;
  }
}

async function writeLocked(
  engine: EngineState,
  path: string,
  given: string,
  actor: Actor,
  asked: WriteThroughOptions,
): Promise<Checkpoint | null> {
  const options = { ...asked, writtenAt: asked.writtenAt ?? new Date().toISOString() };
  assertFolder(engine);
  const existed = await engine.files.exists(path);
  if (options.create && existed) throw new NameTaken(path);
  if (!existed && !options.keepsName) assertNameIsSafe(path);
  const open = existed ? land(engine, path) : undefined;
  if (!open) refuseHugePage(engine.files, path);
  const standing = open ? diskText(engine, path) : await readFinished(engine, path);
  // Another program may have saved an open page since the watcher last looked: its text belongs to what is changed here.
  if (open && standing) mergeOutsideText(engine, open, standing.text);

  // Nothing waits for the disk between here and the change of an open page: what was typed meanwhile would be undone.
  const office = officeTargetFor(path);
  const unopened = office ? await currentText(engine, path, engine.files.disk) : (standing?.text ?? '');
  const before = open ? open.shadow.text() : unopened;
  if (options.basedOn !== undefined && options.basedOn !== before) throw staleOverwrite(path);
  const wanted = options.append ? before + given : given;
  const written = open
    ? await writeOpen(engine, path, wanted, actor, options, open)
    : await writeClosed(engine, path, wanted, actor, options, { before, standing });

  const { text, drawn = null } = written;
  if (isDocumentPath(path)) {
    indexDocument(engine, path, text);
    indexMeaning(engine, path, text);
  } else {
    engine.own.files.add(path);
  }
  const checkpoint = drawn ?? recordWrite(engine, path, before, text, actor, options);
  if (drawn) engine.historyUpdates.add(`the history of ${path}`, () => engine.checkpoints.finalizeCanvasWrite(drawn));
  announceWrite(engine, path, actor, options, { existed, changed: before !== text });
  return checkpoint;
}

async function writeOpen(
  engine: EngineState,
  path: string,
  text: string,
  actor: Actor,
  options: WriteThroughOptions,
  open: LiveDocument,
): Promise<Written> {
  if (options.edit && open.shadow.wouldHold(options.edit)) throw new EditWouldWait();
  changeDocument(engine, open.shadow, text, actor, options);
  cancelRender(open);
  await writeOpenPage(engine, path, open, actor);
  if (standsAt(engine, open) === null) throw staleOverwrite(path);
  return { text: open.mirror.text };
}

function recordWrite(
  engine: EngineState,
  path: string,
  before: string,
  text: string,
  actor: Actor,
  options: TimedOptions,
): Checkpoint | null {
  if (isCanvasPath(path) || options.checkpoint !== 'immediate' || before === text) return null;
  engine.checkpoints.record(path, actor, before, text, options.runId, options);
  return engine.checkpoints.flush(path, actor, options.writtenAt);
}

function announceWrite(
  engine: EngineState,
  path: string,
  actor: Actor,
  options: WriteThroughOptions,
  { existed, changed }: { existed: boolean; changed: boolean },
): void {
  pageChanged(engine, path, 'local');
  if (!existed || changed) raisePageEvent(engine, existed ? 'page.changed' : 'page.created', path, actor);
  if (existed) return;
  engine.operations.emit(
    options.restoring === undefined
      ? { kind: 'created', path, folder: false }
      : {
          kind: 'restored',
          path,
          originalPath: options.restoring,
          ...(options.restoringId && { resourceId: options.restoringId }),
          ...(isPagePath(path) && options.document && { sameDocument: true }),
        },
  );
  treeChanged(engine, [path]);
}
