// Canvases: scenes that grow together element by element, and the images in them.
import type { CanvasFileElement } from '@corvelane/protocol/model/canvas/canvas';
import {
  CanvasFileDownload,
  CanvasFileReceipt,
  CanvasScene,
  CommitCanvasFileRequest,
  SaveCanvasRequest,
} from '@corvelane/protocol/model/cloud/cloud-canvases';
import type { WorkspaceRole } from '@corvelane/protocol/model/cloud/cloud-resources';
import { openLive } from './access.ts';
import { downloadOf, uploadedFor } from './blobs.ts';
import { refuse } from './refusal.ts';
import { route, type Route } from './route.ts';
import { changed, type Cloud, type Person, type Resource, type Workspace } from './state.ts';

/** Of two forms of an element the newer one wins; the editors settle a draw the same way. */
const wins = (incoming: CanvasFileElement, held: CanvasFileElement): boolean =>
  incoming.version === held.version ? incoming.versionNonce < held.versionNonce : incoming.version > held.version;

/**
 * Starts from the held elements and lets an incoming one in if its id is new or it wins. Elements
 * missing from `incoming` stay, so leaving one out of a save does not delete it. Held version 3
 * against incoming version 2 keeps version 3.
 */
function mergeScenes(held: readonly CanvasFileElement[], incoming: readonly CanvasFileElement[]) {
  const merged = new Map(held.map((element) => [element.id, element]));
  for (const element of incoming) {
    const there = merged.get(element.id);
    if (!there || wins(element, there)) merged.set(element.id, element);
  }
  // The map keeps insertion order, which says nothing about the drawing, so the elements are put
  // back in the order of their `index` strings.
  return [...merged.values()].toSorted((a, b) => ((a.index ?? '') < (b.index ?? '') ? -1 : 1));
}

/**
 * One text form serves both for comparing scenes and for the history, so what counts as a change
 * is exactly what the history would show.
 */
const sceneText = (elements: readonly CanvasFileElement[]): string =>
  JSON.stringify({ type: 'excalidraw', version: 2, source: 'corvelane', elements, appState: {}, files: {} });

/**
 * Merges, records a version and tells the feed, in that order. It does not compare epochs; the PUT
 * route does so before calling it.
 */
export function saveScene(
  { clock }: Cloud,
  workspace: Workspace,
  canvas: Resource,
  { elements, writer }: Pick<SaveCanvasRequest, 'elements' | 'writer'>,
): void {
  const merged = mergeScenes(canvas.elements, elements);
  const [before, after] = [sceneText(canvas.elements), sceneText(merged)];
  // A save that brings nothing new, such as one sent twice, leaves neither a version nor a feed
  // entry.
  if (before === after) return;
  canvas.elements = merged;
  // Has to be read before the push: with two entries in the history the new one becomes version 3.
  const version = canvas.history.length + 1;
  const id = crypto.randomUUID();
  canvas.history.push({ id, version, before: version > 1 ? before : '', after, writer, createdAt: clock.instant() });
  changed(workspace, {
    kind: 'resource.content_changed',
    resourceId: canvas.id,
    contentEpoch: canvas.contentEpoch,
  });
}

export function canvasRoutes(cloud: Cloud): Route[] {
  // Access is settled before the kind, so a person who may not open the resource does not learn
  // whether it is a canvas.
  const canvasFor = (person: Person, id?: string, needs?: WorkspaceRole) => {
    const found = openLive(cloud, person, id, needs);
    return found.resource.kind === 'canvas' ? found : refuse('not_a_canvas');
  };
  // Gives only the ids of the images. Their bytes are reached through the file route, which signs
  // an address for one image at a time.
  const sceneOf = ({ id: resourceId, contentEpoch, elements, images }: Resource) => ({
    resourceId,
    contentEpoch,
    elements,
    fileIds: [...images.keys()],
  });

  return [
    route('GET /api/resources/:id/canvas', { answer: CanvasScene }, ({ params, person }) =>
      sceneOf(canvasFor(person, params['id']).resource),
    ),

    route(
      'PUT /api/resources/:id/canvas',
      { body: SaveCanvasRequest, answer: CanvasScene },
      ({ body, params, person }) => {
        const { workspace, resource } = canvasFor(person, params['id'], 'editor');
        // Elements drawn against an earlier epoch must not be merged into the present content, so
        // this comes before `saveScene`.
        if (body.contentEpoch !== resource.contentEpoch) refuse('epoch_changed');
        saveScene(cloud, workspace, resource, body);
        // The answer is the merged scene, which may hold elements that the sender has not seen
        // yet.
        return sceneOf(resource);
      },
    ),

    route(
      'POST /api/resources/:id/canvas/files',
      { body: CommitCanvasFileRequest, answer: CanvasFileReceipt },
      ({ body, params, person }) => {
        const { resource } = canvasFor(person, params['id'], 'editor');
        // The blob must have been uploaded with this very canvas as its owner, and completed.
        const blob = uploadedFor(cloud, resource.id, body.blobId);
        if (!blob.contentType.startsWith('image/')) refuse('not_an_image');
        // Committing the same `fileId` again replaces the image, and the former blob then no
        // longer counts towards the storage through this entry.
        resource.images.set(body.fileId, { blob, created: body.created });
        return { resourceId: resource.id, fileId: body.fileId };
      },
    ),

    route('GET /api/resources/:id/canvas/files/:file', { answer: CanvasFileDownload }, ({ params, person }) => {
      const { resource } = canvasFor(person, params['id']);
      const fileId = params['file'] ?? '';
      const { blob, created } = resource.images.get(fileId) ?? refuse('not_found');
      return { ...downloadOf(cloud, blob), resourceId: resource.id, fileId, created };
    }),
  ];
}
