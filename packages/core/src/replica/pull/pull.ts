// Brings the folder up to what the cloud says, by the feed of its changes or, when that does not do, by all it has.
import { isRootPath } from '@corvelane/protocol';
import {
  type ChangeFeed,
  type ChangeFeedItem,
  DOCUMENT_STATES_BATCH,
  type ManifestEntry,
  type SyncCursor,
} from '@corvelane/protocol/model/cloud/cloud-feed';
import type { ContentEpoch, ResourceId } from '@corvelane/protocol/model/vocabulary';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import { SnapshotRequired } from '@corvelane/storage/cloud/failures';
import { fetchCanvas, saveCanvas } from '../canvases/canvases.ts';
import { fetchHeads } from '../files/downloads.ts';
import { admit } from '../pages/open-pages.ts';
import { materializeAll, pageToSync, takeStoredText } from '../pages/page-text.ts';
import { bindingOf, keptOut, type ReplicaState, stopIfAsked } from '../state.ts';
import { applySettings } from '../workspace-settings.ts';
import { takeDelete } from './cloud-deletes.ts';
import { parentsFirst } from './parents-first.ts';
import { beginAnew, type Laying, newLaying, pathFor, place, takeRestore } from './place.ts';

/**
 * Bounds how many texts of one batch are written at the same time.
 */
const WRITES_AT_ONCE = 16;

/**
 * Reads the feed page by page from the stored cursor. Without a cursor, or when the cloud has
 * forgotten it, the whole workspace is taken instead and the pull ends there. The binding is read
 * anew on each pass, because a page can take the cursor away: the next pass then goes to
 * takeWorkspace, even if that page was the last.
 */
export async function pull(replica: ReplicaState): Promise<void> {
  const { registry, client } = replica;
  for (;;) {
    const { workspaceId, cursor } = bindingOf(replica);
    const feed = cursor && (await client.changes(workspaceId, cursor).catch(unlessForgotten));
    if (!feed) return takeWorkspace(replica);
    admit(replica);
    // Only afterwards is the page counted as read: whatever stops this is done again, and twice is harmless.
    await takeFeed(replica, feed);
    registry.advance(cursor!, feed.cursor);
    // A doubt on the way has taken the cursor away.
    if (!feed.more && registry.binding()?.cursor) return;
  }
}

/**
 * Only a forgotten feed becomes null, which pull answers with the whole workspace. Other failures,
 * such as a lost connection, go on to the caller and leave the cursor where it was.
 */
function unlessForgotten(error: unknown): null {
  if (error instanceof SnapshotRequired) return null;
  throw error;
}

/**
 * Applies one page in the order of its items. Names and places are handled at once, while the
 * laying gathers the ids whose contents have to be brought afterwards.
 */
async function takeFeed(replica: ReplicaState, { items, cursor }: ChangeFeed): Promise<void> {
  const laying = newLaying(false);
  for (const [at, item] of items.entries()) {
    stopIfAsked(replica);
    // A delete that is undone later in the same page is not carried out, so nothing leaves the
    // folder just to come back. With a delete at 3 and its restore at 5, item 3 takes nothing away
    // and item 5 does the restoring. Only the rest of this page is searched: a restore on the next
    // page comes after the delete was carried out.
    const back = item.kind === 'resource.deleted' && restoredAfter(items.slice(at + 1), item.resourceId);
    if (!back) await take(replica, item, laying);
    // Somebody else restored it, which settles a delete of this device whose answer was lost.
    else if (back.metadataRevision > (replica.registry.resource(back.id)?.metadataRevision ?? 0)) {
      // If revision 5 is known here, a restore at 7 drops the waiting delete and one at 5 does
      // not. An unknown resource counts as 0.
      replica.registry.dropDelete(back.id);
    }
  }
  // The laying is complete only when all the items have been taken.
  await takeContents(replica, laying, cursor);
  if (items.some(({ kind }) => kind === 'resource.restored')) await replica.engine.trashSettle();
}

function restoredAfter(items: readonly ChangeFeedItem[], id: ResourceId): ManifestEntry | null {
  for (const item of items) if (item.kind === 'resource.restored' && item.resource.id === id) return item.resource;
  return null;
}

async function take(replica: ReplicaState, item: ChangeFeedItem, laying: Laying): Promise<void> {
  const { registry } = replica;
  // Has to come before the switch, because it compares the item with what the registry knew before
  // the item was applied.
  noteTouched(replica, item);
  switch (item.kind) {
    case 'resource.created':
    case 'resource.renamed':
    case 'resource.moved':
      doubtUnknownFolder(replica, item);
      return place(replica, item.resource, laying);
    case 'resource.restored':
      doubtUnknownFolder(replica, item);
      return takeRestore(replica, item.resource, laying);
    case 'resource.deleted':
      return takeDelete(replica, item.resourceId);
    case 'resource.purged':
      return registry.remove(item.resourceId);
    case 'workspace.settings_changed':
      return applySettings(replica);
    case 'registration.changed':
      return replica.registrations.emit();
    case 'hold.changed':
      return replica.holds.emit();
    case 'occurrence.changed':
      return replica.occurrences.emit();
    case 'resource.content_changed':
      return takeNewContent(replica, item.resourceId, item.contentEpoch, laying);
    case 'resource.version_committed':
      registry.recordHead(item.resourceId, item.head);
      laying.files.add(item.resourceId);
  }
}

/** Until the folder was compared, it matters what the cloud changed, and not what this device has changed itself. */
function noteTouched({ registry, comparedWithFolder, touched }: ReplicaState, item: ChangeFeedItem): void {
  const id = 'resource' in item ? item.resource.id : 'resourceId' in item ? item.resourceId : null;
  if (id === null) return;
  if (item.kind !== 'resource.deleted' && item.kind !== 'resource.purged') registry.gaveWayChanged(id);
  if (comparedWithFolder) return;
  const known = registry.resource(id);
  // An item that only repeats what is known here is no news: with file version 3 known, a head of
  // 3 is passed over and one of 4 counts. Unknown resources count as 0. A content change carries
  // no such number to compare, so for a known canvas it counts as news regardless.
  const isNews =
    ('resource' in item && item.resource.metadataRevision > (known?.metadataRevision ?? 0)) ||
    (item.kind === 'resource.version_committed' && item.head.version > (known?.fileVersion ?? 0)) ||
    (item.kind === 'resource.content_changed' && known?.kind === 'canvas');
  if (isNews) touched.add(id);
}

/** What is in a folder that comes from nowhere is not told. */
function doubtUnknownFolder(replica: ReplicaState, item: Extract<ChangeFeedItem, { resource: ManifestEntry }>): void {
  const { kind, resource } = item;
  if (kind === 'resource.created' || resource.kind !== 'folder') return;
  // A folder that is known and not deleted has its contents in the registry already.
  if (replica.registry.resource(resource.id)?.deletedAt === null) return;
  // The doubt takes the cursor away, so pull goes on with the whole workspace after this page. A
  // folder that is kept out of this device needs none of that.
  if (!keptOut(replica, pathFor(replica, resource) ?? '')) replica.registry.doubt();
}

/**
 * Compares epochs before it touches anything. With epoch 4 known, 3 is out of date and ignored, 4
 * only makes the contents due, and 5 first begins the resource anew. Deleted resources, those that
 * are kept out and those still at revision 0 are left alone. Pages wait in the laying for
 * takeContents, while a canvas is dealt with here.
 */
async function takeNewContent(
  replica: ReplicaState,
  id: ResourceId,
  epoch: ContentEpoch,
  laying: Laying,
): Promise<void> {
  const { registry, absentAtStart, historyDue } = replica;
  const resource = registry.resource(id);
  if (!resource || resource.deletedAt !== null || resource.metadataRevision === 0) return;
  if (keptOut(replica, resource.path) || epoch < resource.contentEpoch) return;
  if (epoch > resource.contentEpoch) beginAnew(replica, resource, epoch);
  historyDue.add(id);
  if (resource.kind === 'markdown') laying.texts.add(id);
  if (resource.kind !== 'canvas') return;
  if (absentAtStart.has(id)) {
    // A canvas whose own text still waits to be sent keeps that mark, since 'fetch' would replace
    // it.
    if (resource.textWaiting !== 'send') registry.textWaits(id, 'fetch');
  } else if (resource.textWaiting === 'send') await saveCanvas(replica, id);
  else await fetchCanvas(replica, id);
}

/** Brings what the entries do not: texts by the hundred, as the cloud has stored them, and files. */
async function takeContents(replica: ReplicaState, { texts, files }: Laying, cursor: SyncCursor): Promise<void> {
  const { client } = replica;
  const ids = Array.from(texts).filter((id) => pageToSync(replica, id));
  const unstored: ResourceId[] = [];
  for (let at = 0; at < ids.length; at += DOCUMENT_STATES_BATCH) {
    stopIfAsked(replica);
    const batch = ids.slice(at, at + DOCUMENT_STATES_BATCH);
    const { states } = await client.documents(bindingOf(replica).workspaceId, cursor, batch);
    // Looked up by id, so neither the order of the answer nor a text missing from it matters.
    const stored = new Map(states.map((state) => [state.resourceId, state]));
    await fewAtATime(batch, WRITES_AT_ONCE, async (id) => {
      const state = stored.get(id);
      // A state from another epoch belongs to other content and is treated like a missing one. The
      // state itself is tested too, because for an id unknown on both sides undefined would equal
      // undefined.
      const isCurrent = state?.contentEpoch === replica.registry.resource(id)?.contentEpoch;
      if (state && isCurrent) await takeStoredText(replica, id, Buffer.from(state.state, 'base64'));
      else unstored.push(id);
    });
  }
  // Pages for which the cloud had no usable stored state are brought one way or another here,
  // after all the batches.
  await materializeAll(replica, unstored);
  await fetchHeads(replica, files);
}

/** Lays out the whole workspace as it stands now. */
async function takeWorkspace(replica: ReplicaState): Promise<void> {
  const { registry, client } = replica;
  replica.pulledWhole = true;
  const { entries, cursor, storage, relayUrl } = await client.manifest(bindingOf(replica).workspaceId);
  registry.together(() => {
    registry.limits(storage.maxFileBytes);
    registry.setRelay(relayUrl);
  });
  admit(replica);
  const listed = new Set(entries.map(({ id }) => id));
  // Deletes go first, so that a name they hold is free for an entry that has it now.
  await removeUnlisted(replica, listed);
  const laying = newLaying(true);
  // A folder has to have its place before what lies in it can get one.
  for (const entry of parentsFirst(entries)) {
    stopIfAsked(replica);
    await place(replica, entry, laying);
  }
  // A folder that was kept out until now may have brought along what the cloud deleted meanwhile.
  await removeUnlisted(replica, listed);
  await takeContents(replica, laying, cursor);
  await applySettings(replica);
  // Comes last: if anything stops the layout earlier, this cursor is not recorded and the next
  // pull does not go on from a half-laid workspace.
  registry.followFrom(cursor);
}

/**
 * Takes away what the registry has and the cloud no longer lists, by the same path as a delete
 * from the feed.
 */
async function removeUnlisted(replica: ReplicaState, listed: ReadonlySet<ResourceId>): Promise<void> {
  for (const { id, path, metadataRevision } of replica.registry.resources()) {
    // What this device made itself is not expected there yet.
    if (listed.has(id) || metadataRevision === 0 || isRootPath(path)) continue;
    stopIfAsked(replica);
    await takeDelete(replica, id);
  }
}
