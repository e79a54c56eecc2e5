// Images travel apart from the scene that shows them, under the ids that the whiteboard gave them.
import type { CanvasFile } from '@corvelane/protocol';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { CommandRefused, TransferFailed } from '@corvelane/storage/cloud/failures';
import { fetchVerified, uploadBlob } from '@corvelane/storage/cloud/uploads';
import { keptOut, note, type ReplicaState, workspaceId } from '../state.ts';
import { moving } from '../transfers.ts';

type Images = Readonly<Record<string, CanvasFile>>;

/** Answers whether the cloud has them all by now, as far as it ever takes them. */
export async function sendImages(
  replica: ReplicaState,
  { id, path }: { id: ResourceId; path: string },
  images: readonly CanvasFile[],
): Promise<boolean> {
  let areAllSent = true;
  for (const image of images) {
    try {
      await sendImage(replica, id, image);
    } catch (error) {
      if (error instanceof UnfitImage) note(replica, 'refused', path, 'not_an_image');
      else if (error instanceof CommandRefused) {
        note(replica, 'refused', path, error.code);
        areAllSent = false;
      } else throw error;
    }
  }
  return areAllSent;
}

/** Another program put it into the canvas, and no editor would take it. */
class UnfitImage extends Error {}

async function assertFit(image: CanvasFile): Promise<void> {
  const { assertValidImageFile } = await import('@corvelane/scene');
  try {
    assertValidImageFile(image);
  } catch (cause) {
    throw new UnfitImage('this image cannot be sent', { cause });
  }
}

async function sendImage(replica: ReplicaState, resourceId: ResourceId, image: CanvasFile): Promise<void> {
  await assertFit(image);
  const { client } = replica;
  const bytes = Buffer.from(image.dataURL.slice(image.dataURL.indexOf(',') + 1), 'base64');
  const { blobId } = await moving(replica, () =>
    uploadBlob(client, workspaceId(replica), { resourceId }, bytes, image.mimeType),
  );
  const created = Math.max(0, Math.trunc(image.created));
  await client.commitCanvasFile(resourceId, { version: 1, fileId: image.id, blobId, created });
}

/** Null when what arrived is not the image that the cloud told of. */
async function fetchImage(replica: ReplicaState, resourceId: ResourceId, fileId: string): Promise<CanvasFile | null> {
  const { url, checksum, contentType, created } = await replica.client.canvasFile(resourceId, fileId);
  const bytes = await moving(replica, () => fetchVerified(url, checksum));
  if (!bytes) return null;
  const dataURL = `data:${contentType};base64,${Buffer.from(bytes).toString('base64')}`;
  const image = { id: fileId, mimeType: contentType, dataURL, created };
  await assertFit(image);
  return image;
}

/** The images to show, with those that were missing here. Without any that cannot be had at the moment. */
export async function withImages(
  replica: ReplicaState,
  { id, path }: { id: ResourceId; path: string },
  here: Images,
  wanted: readonly string[],
): Promise<Images> {
  const images = { ...here };
  for (const fileId of wanted) {
    if (Object.hasOwn(images, fileId)) continue;
    try {
      const image = await fetchImage(replica, id, fileId);
      if (image) images[fileId] = image;
      else note(replica, 'failed', path, 'checksum_mismatch');
    } catch (error) {
      if (error instanceof UnfitImage) note(replica, 'failed', path, 'not_an_image');
      else if (error instanceof CommandRefused) note(replica, 'refused', path, error.code);
      else throw error;
    }
  }
  return images;
}

/** A canvas that the cloud has accepted and this folder keeps. */
function canvasAt(replica: ReplicaState, path: string): ResourceId | null {
  const canvas = replica.registry.live(path);
  return canvas?.kind === 'canvas' && canvas.metadataRevision > 0 && !keptOut(replica, path) ? canvas.id : null;
}

const isRefused = (error: unknown): boolean =>
  error instanceof CommandRefused || error instanceof TransferFailed || error instanceof UnfitImage;

/** For an editor that has the canvas open: others see the image as soon as it is there. */
export async function saveOpenImages(
  replica: ReplicaState,
  path: string,
  images: readonly CanvasFile[],
): Promise<{ saved: string[]; errored: string[] }> {
  const canvas = canvasAt(replica, path);
  const [saved, errored]: [string[], string[]] = [[], []];
  for (const image of images) {
    try {
      if (canvas && !(await isInCloud(replica, canvas, image.id))) await sendImage(replica, canvas, image);
      (canvas ? saved : errored).push(image.id);
    } catch (error) {
      if (!isRefused(error)) throw error;
      errored.push(image.id);
    }
  }
  return { saved, errored };
}

async function isInCloud({ client }: ReplicaState, canvas: ResourceId, fileId: string): Promise<boolean> {
  try {
    await client.canvasFile(canvas, fileId);
    return true;
  } catch (error) {
    if (error instanceof CommandRefused && error.code === 'not_found') return false;
    throw error;
  }
}

export async function loadOpenImages(
  replica: ReplicaState,
  path: string,
  fileIds: readonly string[],
): Promise<{ loaded: CanvasFile[]; errored: string[] }> {
  const canvas = canvasAt(replica, path);
  const loaded: CanvasFile[] = [];
  const errored: string[] = [];
  for (const fileId of fileIds) {
    try {
      const image = canvas && (await fetchImage(replica, canvas, fileId));
      if (image) loaded.push(image);
      else errored.push(fileId);
    } catch (error) {
      if (!isRefused(error)) throw error;
      errored.push(fileId);
    }
  }
  return { loaded, errored };
}
