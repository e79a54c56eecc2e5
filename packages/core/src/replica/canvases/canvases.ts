// Canvases meet in the cloud element by element: a save answers with the scene that the changes of all devices make.
import {
  type CanvasDocument,
  type CanvasFileElement,
  CLOUD_ACTOR,
  isRefusal,
  STALE_OVERWRITE,
} from '@corvelane/protocol';
import { emptyCanvas, parseCanvas, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import type { AttentionReason } from '@corvelane/protocol/model/cloud/attention-reasons';
import type { CanvasScene } from '@corvelane/protocol/model/cloud/cloud-canvases';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { NameTaken } from '@corvelane/storage';
import { CommandRefused } from '@corvelane/storage/cloud/failures';
import { diskText } from '../../engine/writing/disk-text.ts';
import { writeThrough } from '../../engine/writing/write-path.ts';
import { readLocal } from '../files/local-bytes.ts';
import { identityNow, isSame } from '../held-files.ts';
import { clearMark } from '../names.ts';
import type { ResourceRecord } from '../registry/resource-record.ts';
import { applying, keptOut, note, type ReplicaState, unsettled } from '../state.ts';
import { markUnsent, moving, orRefused } from '../transfers.ts';
import { sendImages, withImages } from './canvas-images.ts';
import { mergedScene, newerHere, shownImages } from './canvas-scene.ts';

/** A canvas that the cloud knows and this folder keeps. */
export function canvasToSync(replica: ReplicaState, id: ResourceId | undefined): ResourceRecord | null {
  const canvas = id === undefined ? null : replica.registry.resource(id);
  const isKnown = canvas?.kind === 'canvas' && canvas.deletedAt === null && canvas.metadataRevision > 0;
  return isKnown && !keptOut(replica, canvas.path) ? canvas : null;
}

/** A canvas as its file has it. */
interface Drawn {
  text: string;
  document: CanvasDocument;
}

const asText = (document: CanvasDocument): Drawn => ({ text: serializeCanvas(document), document });

/** Null when there is no file. A canvas that cannot be read is neither sent nor written over until somebody mends it. */
function drawnHere(replica: ReplicaState, { id, path }: ResourceRecord): Drawn | 'unreadable' | null {
  const { engine, registry } = replica;
  const identity = identityNow(replica, path);
  const text = diskText(engine, path)?.text;
  if (text === undefined) return null;
  try {
    return { text, document: parseCanvas(text) };
  } catch {
    registry.together(() => {
      registry.markUnsynced({ path, reason: 'unreadable', folder: false });
      if (identity) registry.holdEdited(id, identity);
    });
    return 'unreadable';
  }
}

/** Nobody has mended it yet. */
export const isStillUnreadable = (replica: ReplicaState, { path, local }: ResourceRecord): boolean =>
  replica.registry.unsyncedFor(path) === 'unreadable' && isSame(identityNow(replica, path), local);

/** Sends a canvas's changes, and takes what the cloud made of them. */
export async function saveCanvas(replica: ReplicaState, id: ResourceId): Promise<void> {
  const { engine, client } = replica;
  const canvas = canvasToSync(replica, id);
  if (!canvas || unsettled(canvas)) return;
  const { path, contentEpoch } = canvas;
  const here = drawnHere(replica, canvas);
  if (here === 'unreadable') return;
  if (!here) return replica.noticeLater(path);
  clearMark(replica, canvas, 'unreadable');
  const { syncableElements } = await import('@corvelane/scene');
  const elements = syncableElements(here.document.elements);
  const writer = engine.stamp(engine.writerOf(path, here.text));
  try {
    const scene = await moving(replica, () => client.saveCanvas(id, { version: 1, contentEpoch, elements, writer }));
    const { files } = here.document;
    const unsent = shownImages(elements).filter((image) => files[image] && !scene.fileIds.includes(image));
    const areSent = await sendImages(
      replica,
      canvas,
      unsent.map((image) => ({ ...files[image]!, id: image })),
    );
    await follow(replica, canvas, { ...scene, fileIds: [...scene.fileIds, ...unsent] }, here);
    if (!areSent) markUnsent(replica, id);
    note(replica, 'uploaded', path);
  } catch (error) {
    if (!(error instanceof CommandRefused)) throw error;
    // A viewer's drawing would be refused for ever, and what others draw would never arrive.
    if (error.code === 'permission_denied') await replaceByCloud(replica, canvas, 'read_only');
    else note(replica, 'refused', path, error.code);
  }
}

/** Takes the cloud's scene and images. */
export async function fetchCanvas(replica: ReplicaState, id: ResourceId): Promise<void> {
  const canvas = canvasToSync(replica, id);
  if (!canvas || unsettled(canvas)) return;
  const scene = await orRefused(replica, canvas.path, () => replica.client.canvas(id));
  const here = drawnHere(replica, canvas);
  if (!scene || here === 'unreadable') return;
  if (!here && canvas.local) {
    // Somebody removed it just now. What becomes of it is for the notice to say.
    if (canvas.textWaiting === null) replica.registry.textWaits(id, 'fetch');
    return replica.noticeLater(canvas.path);
  }
  if (await follow(replica, canvas, scene, here)) note(replica, 'downloaded', canvas.path);
  replica.historyDue.add(id);
}

/** Brings the file to what it and the cloud's scene make together. Answers whether it was written. */
async function follow(
  replica: ReplicaState,
  canvas: ResourceRecord,
  scene: CanvasScene,
  here: Drawn | null,
): Promise<boolean> {
  const known = here?.document ?? emptyCanvas();
  const elements = await mergedScene(known.elements, scene.elements);
  const shown = shownImages(elements);
  const inCloud = shown.filter((image) => scene.fileIds.includes(image));
  const files = { ...(await withImages(replica, canvas, known.files, inCloud)) };
  const isComplete = shown.every((image) => Object.hasOwn(files, image));
  const isAsBefore =
    here !== null &&
    elements.length === known.elements.length &&
    elements.every((element, at) => element === known.elements[at]) &&
    Object.keys(files).length === Object.keys(known.files).length;
  if (isAsBefore) {
    await settle(replica, canvas, here, scene, isComplete);
    return false;
  }
  const drawn = asText({ ...known, elements, files });
  if (!(await write(replica, canvas, drawn.text, here?.text ?? null))) return false;
  await settle(replica, canvas, drawn, scene, isComplete);
  return true;
}

/** Writes in place of the text that was read. What somebody wrote since stays, and is brought together next time. */
async function write(
  replica: ReplicaState,
  { id, path }: ResourceRecord,
  text: string,
  over: string | null,
): Promise<boolean> {
  const { engine, registry } = replica;
  // Killed after the file was written, it would pass for one that was edited here.
  if (registry.resource(id)?.textWaiting === null) registry.textWaits(id, 'fetch');
  const expected = over === null ? { create: true } : { basedOn: over };
  try {
    await applying(replica, () =>
      writeThrough(engine, path, text, CLOUD_ACTOR, { checkpoint: 'immediate', keepsName: true, ...expected }),
    );
    return true;
  } catch (error) {
    if (error instanceof NameTaken) registry.textWaits(id, 'clash');
    else if (isRefusal(error, STALE_OVERWRITE)) markUnsent(replica, id);
    else throw error;
    return false;
  }
}

/** The file and the cloud have come to the same, unless somebody wrote it since. */
async function settle(
  replica: ReplicaState,
  canvas: ResourceRecord,
  { text, document }: Drawn,
  scene: CanvasScene,
  isComplete: boolean,
): Promise<void> {
  const { engine, registry } = replica;
  const { id, path } = canvas;
  const here = await readLocal(replica, canvas);
  if (!here || registry.live(path)?.id !== id) return;
  // In this order: a write after the first look is seen by the second, or by the next round.
  if (diskText(engine, path)?.text !== text) return registry.holdEdited(id, here.identity);
  const isOwed = await hasUnsent(document.elements, scene);
  registry.together(() => {
    registry.holdLocal(id, here.identity);
    registry.holdVersion(id, null, here);
    if (isOwed) registry.textWaits(id, 'send');
    else if (isComplete) registry.textSettled(id);
    else registry.textWaits(id, 'fetch');
  });
  replica.waiting.emit();
}

/** Whether the file has something that the cloud's scene lacks and would take. */
async function hasUnsent(elements: readonly CanvasFileElement[], scene: CanvasScene): Promise<boolean> {
  const newer = newerHere(elements, scene.elements);
  if (newer.length === 0) return false;
  const { isSyncableElement } = await import('@corvelane/scene');
  return newer.some(isSyncableElement);
}

/** A canvas was here before the cloud's: the two have nothing to do with each other, and the cloud's takes the place. */
export async function compareCanvasWithCloud(replica: ReplicaState, id: ResourceId): Promise<void> {
  const canvas = canvasToSync(replica, id);
  if (canvas) await replaceByCloud(replica, canvas, 'already_in_workspace');
}

/** What only this device has goes to the person first. */
async function replaceByCloud(
  replica: ReplicaState,
  canvas: ResourceRecord,
  reason: Extract<AttentionReason, 'already_in_workspace' | 'read_only'>,
): Promise<void> {
  const { client, engine, registry } = replica;
  const { id, path } = canvas;
  const scene = await orRefused(replica, path, () => client.canvas(id));
  if (!scene) return;
  const shown = shownImages(scene.elements).filter((image) => scene.fileIds.includes(image));
  const files = await withImages(replica, canvas, {}, shown);
  const here = drawnHere(replica, canvas);
  if (here === 'unreadable') return;
  if (here && (await hasUnsent(here.document.elements, scene))) {
    await engine.recovery.put(path, here.text, { reason, resourceId: id });
    note(replica, 'recovered', path, reason);
  }
  const drawn = asText({ ...emptyCanvas(), elements: scene.elements, files: { ...files } });
  const isWritten = here?.text === drawn.text || (await write(replica, canvas, drawn.text, here?.text ?? null));
  if (!isWritten) return registry.textWaits(id, canvas.textWaiting ?? 'send');
  await settle(replica, canvas, drawn, scene, shown.length === Object.keys(files).length);
  note(replica, 'downloaded', path);
}
