// What happened to pages and canvases on other devices stands in their history here too.
import type { Checkpoint } from '@corvelane/protocol';
import { parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { canvasOrEmpty } from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import { DOCUMENT_STATES_BATCH } from '@corvelane/protocol/model/cloud/cloud-feed';
import type { PageVersion } from '@corvelane/protocol/model/pages/page-history';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { recordsCanvasHistory } from '../../history/canvas-writes.ts';
import type { ResourceRecord } from '../registry/resource-record.ts';
import { hasText, keptOut, ReplicaEnded, type ReplicaState, stopIfAsked, workspaceId } from '../state.ts';

/** Fetches what happened to the pages in `historyDue` on other devices. */
export async function fetchDueHistory(replica: ReplicaState): Promise<void> {
  const { historyDue } = replica;
  // fetchHistory puts a page back when the cloud has more for it, so the loop runs until each has
  // caught up, one batch per turn.
  while (historyDue.size > 0) {
    stopIfAsked(replica);
    const batch = Array.from(historyDue).slice(0, DOCUMENT_STATES_BATCH);
    // Taken out before the request, so a page that becomes due again while the request runs stays
    // in the set and gets another turn.
    for (const id of batch) historyDue.delete(id);
    try {
      await fetchHistory(replica, batch);
    } catch (error) {
      // The end of the replica goes up to the caller. Any other failure leaves the whole batch due
      // and stops here, since looping on would repeat the same request at once.
      if (error instanceof ReplicaEnded) throw error;
      for (const id of batch) historyDue.add(id);
      console.warn('page history could not be fetched; it waits for the next sync', error);
      return;
    }
  }
}

async function fetchHistory(replica: ReplicaState, ids: readonly ResourceId[]): Promise<void> {
  const { registry, client, historyDue } = replica;
  const pages = ids.flatMap((id) => {
    const page = registry.resource(id);
    // A page that is unknown, deleted, without text or kept out drops out here for good: the
    // caller has already taken its id from `historyDue`.
    return page?.deletedAt === null && hasText(page) && !keptOut(replica, page.path) ? [page] : [];
  });
  if (pages.length === 0) return;
  const asked = pages.map(({ id, historyVersion }) => ({ resourceId: id, after: historyVersion }));
  const { histories } = await client.histories(workspaceId(replica), asked);
  for (const { resourceId, versions, more } of histories) {
    const page = pages.find(({ id }) => id === resourceId);
    if (!page) continue;
    await takeVersions(replica, page, versions);
    // An empty answer does not move `historyVersion`, so asking again after it would put the same
    // question forever.
    if (more && versions.length > 0) historyDue.add(resourceId);
  }
}

async function takeVersions(
  { engine, registry }: ReplicaState,
  page: ResourceRecord,
  versions: readonly PageVersion[],
): Promise<void> {
  const { checkpoints, device } = engine;
  // Skipped versions count too, otherwise they would be fetched again each time. From 4, with
  // version 5 known here and 6 new, one checkpoint is imported and the mark becomes 6.
  let latest = page.historyVersion;
  for (const version of versions) {
    latest = Math.max(latest, version.version);
    // Without a device of its own nothing counts as written here by device; two missing values
    // would otherwise be taken for a match.
    const { actor, at = version.createdAt, device: writtenOn } = version.writer;
    // This device has written it down itself, or has the proposal that it came of.
    const isKnown = (device !== undefined && writtenOn === device) || checkpoints.holdsWrite(page.path, actor.id, at);
    const change = isKnown ? null : await changeOf(page, version);
    if (!change) continue;
    const { id } = version;
    const when = { startedAt: at, endedAt: at };
    checkpoints.import({ id, pagePath: page.path, actor, status: 'applied', intent: 'write', ...when, ...change });
  }
  // Comes after the last import: if one throws, the mark stays where it was and the same versions
  // are asked for again.
  if (latest !== page.historyVersion) registry.historyFetched(page.id, latest);
}

/** Null for what has no place in the history. */
async function changeOf(
  { kind }: ResourceRecord,
  { before, after, writer }: PageVersion,
): Promise<Pick<Checkpoint, 'before' | 'after'> | null> {
  if (kind !== 'canvas') return { before, after };
  if (!recordsCanvasHistory(writer.actor)) return null;
  const { canvasCheckpointBody } = await import('@corvelane/scene');
  const body = canvasCheckpointBody(canvasOrEmpty(before), parseCanvas(after));
  return body ? { before: '', after: JSON.stringify(body) } : null;
}
