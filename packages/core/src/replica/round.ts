import type { SyncSelection } from '@corvelane/protocol/model/cloud/cloud-sync';
import { fetchWanted } from './files/downloads.ts';
import { adoptUnregistered, compareWithFolder, noticeEditedFiles } from './folder/comparing.ts';
import { follow } from './folder/following.ts';
import { assertNotLost } from './folder/lost-folder.ts';
import { noteHeld } from './held-files.ts';
import { attachAll, detachAll, detachOne } from './pages/open-pages.ts';
import { fetchDueHistory } from './pages/page-history.ts';
import { exchangeWaitingText } from './pages/waiting-texts.ts';
import { settleGaveWay } from './pull/gave-way.ts';
import { pathFor } from './pull/place.ts';
import { pull } from './pull/pull.ts';
import { push } from './push/push.ts';
import { entryOf } from './registry/resource-record.ts';
import { keptOut, type ReplicaState, serially } from './state.ts';
import { pushUnsyncedTemplates } from './workspace-settings.ts';

/** Where a system cannot watch all of a large folder, new files make no noise. */
const WALK_AGAIN_MS = 5 * 60_000;

/** One round of sync: first what the cloud has, then what this device has for it. Fails with what stopped it. */
export const reconcile = (replica: ReplicaState): Promise<void> =>
  serially(replica, async () => {
    const { engine, heldOpen } = replica;
    assertNotLost(replica);
    heldOpen.clear();
    try {
      await followed(replica);
      await fetchWanted(replica);
      await pull(replica);
      await pushUnsyncedTemplates(replica);
      if (!replica.comparedWithFolder) await compareOnce(replica);
      if (replica.walkDue || performance.now() - replica.walkedAt > WALK_AGAIN_MS) {
        replica.walkDue = false;
        replica.walkedAt = performance.now();
        await engine.whileNothingMoves(() => adoptUnregistered(replica));
      }
      await noticeEditedFiles(replica);
      await push(replica);
      await exchangeWaitingText(replica);
      await fetchDueHistory(replica);
    } finally {
      heldOpen.clear();
      if (!replica.hasEnded) await noteHeld(replica).catch(() => undefined);
    }
  });

/** The renames found at the start come first: the cloud is asked about things by where they are now. */
async function followed(replica: ReplicaState): Promise<void> {
  await replica.following.catch(() => {
    replica.following = follow(replica);
    return replica.following;
  });
}

async function compareOnce(replica: ReplicaState): Promise<void> {
  await settleGaveWay(replica, (resource) => pathFor(replica, entryOf(resource)));
  await replica.engine.whileNothingMoves(() => compareWithFolder(replica));
  replica.comparedWithFolder = true;
  replica.absentAtStart.clear();
  attachAll(replica);
}

/** Changes what this device keeps out of sync. */
export const select = (replica: ReplicaState, selection: SyncSelection): Promise<void> =>
  serially(replica, () => {
    const { registry, canvasRooms } = replica;
    registry.setSelection(selection);
    replica.selection = selection;
    for (const { id, path, deletedAt } of registry.resources()) {
      if (deletedAt !== null || !keptOut(replica, path)) continue;
      registry.dropUpload(id);
      detachOne(replica, id);
    }
    for (const [close, id] of Array.from(canvasRooms)) {
      const canvas = registry.resource(id);
      if (!canvas || keptOut(replica, canvas.path)) close();
    }
    replica.walkDue = true;
    replica.waiting.emit();
  });

/** Leaves the live documents until the cloud answers again. A round under way stops at its next step. */
export async function pause(replica: ReplicaState): Promise<void> {
  replica.isAskedToStop = true;
  await serially(replica, () => {
    replica.isAskedToStop = false;
    replica.admitted = false;
    detachAll(replica);
    // What is typed from now on has to be sent later.
    attachAll(replica);
  });
}
