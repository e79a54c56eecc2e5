// The texts of pages and canvases that are still to be sent or fetched.
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import {
  canvasToSync,
  compareCanvasWithCloud,
  fetchCanvas,
  isStillUnreadable,
  saveCanvas,
} from '../canvases/canvases.ts';
import { isSame } from '../held-files.ts';
import type { ResourceRecord } from '../registry/resource-record.ts';
import { keptOut, ReplicaEnded, type ReplicaState, serially, unsettled } from '../state.ts';
import { markUnsent } from '../transfers.ts';
import { exchange, followCloudText, isTooLarge, pageToSync, TEXTS_AT_ONCE } from './page-text.ts';

/** A page was written here that nobody need have open. */
export async function publish(replica: ReplicaState, path: string): Promise<void> {
  await serially(replica, async () => {
    const { registry, engine, admitted } = replica;
    const found = registry.live(path);
    const page = found && (pageToSync(replica, found.id) ?? canvasToSync(replica, found.id));
    if (!page || unsettled(page)) return;
    const there = await engine.files.disk.identity(path);
    const owner = there && registry.heldAs(there.ino);
    // Another program moved that page's file here. Which text is whose is for the notice to say.
    if (owner && owner.id !== page.id) return replica.noticeLater(path);
    if (page.kind === 'canvas') {
      // One save may have sent what several notices tell of.
      if (page.textWaiting !== 'send' && isSame(there, page.local)) return;
      markUnsent(replica, page.id);
      return admitted ? saveCanvas(replica, page.id) : undefined;
    }
    markUnsent(replica, page.id);
    if (admitted && !engine.pages.at.has(path)) await exchange(replica, page.id, 'uploaded');
  }).catch((error: unknown) => {
    if (!(error instanceof ReplicaEnded)) console.error(`${path} could not be sent to the cloud`, error);
  });
}

/** Sends and fetches whatever text still waits. */
export async function exchangeWaitingText(replica: ReplicaState): Promise<void> {
  const { registry, noticed } = replica;
  const waiting = registry
    .waitingTexts()
    .filter(({ metadataRevision, path }) => metadataRevision > 0 && !keptOut(replica, path) && !noticed.has(path));
  const failures: unknown[] = [];
  await fewAtATime(waiting, TEXTS_AT_ONCE, async (resource) => {
    // One page that cannot be read or written must not keep the others.
    await exchangeWaiting(replica, resource).catch((error: unknown) => {
      if (error instanceof ReplicaEnded) throw error;
      failures.push(error);
    });
  });
  if (failures.length > 0) throw failures[0];
}

async function exchangeWaiting(replica: ReplicaState, resource: ResourceRecord): Promise<void> {
  const { engine } = replica;
  const { id, kind, path, textWaiting } = resource;
  if (kind === 'canvas') {
    if (isStillUnreadable(replica, resource)) return;
    if (textWaiting === 'clash') await compareCanvasWithCloud(replica, id);
    else if (textWaiting === 'fetch') await fetchCanvas(replica, id);
    else await saveCanvas(replica, id);
  } else if (kind === 'markdown' && !engine.pages.at.has(path) && !isTooLarge(replica, resource)) {
    if (textWaiting === 'clash') await followCloudText(replica, resource, 'already_in_workspace');
    else if (textWaiting === 'rejoin') await followCloudText(replica, resource, 'same_page');
    else await exchange(replica, id, textWaiting === 'fetch' ? 'downloaded' : 'uploaded');
  }
}
