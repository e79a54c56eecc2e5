// Names that changed hands while the application was closed, settled once it is known what the cloud did meanwhile.
import { isRootPath, parentPathOf } from '@corvelane/protocol';
import { deleteOf } from '../registry/commands.ts';
import type { GaveWay } from '../registry/gave-way.ts';
import { entryOf, type ResourceRecord } from '../registry/resource-record.ts';
import type { ReplicaState } from '../state.ts';
import { owes } from '../transfers.ts';
import { exists, sharesItsName } from './disk-moves.ts';
import { freeNameIn, queuedGivesWay } from './make-way.ts';

/** A resource has its name back, so the one that took it asks for another. */
export async function releaseName(replica: ReplicaState, gave: GaveWay, path: string): Promise<void> {
  const { registry } = replica;
  const taken = registry.resource(gave.takenId);
  const folder = registry.live(parentPathOf(path));
  const name =
    taken?.path === path && folder ? await freeNameIn(replica, folder, taken.kind, taken.name, [taken.name]) : null;
  registry.together(() => {
    registry.dropGaveWay(gave.takenId);
    if (name !== null) registry.asksInstead(gave, name);
  });
}

export async function settleGaveWay(
  replica: ReplicaState,
  pathOf: (resource: ResourceRecord) => string | null,
): Promise<void> {
  const { registry, pulledWhole, touched } = replica;
  for (const gave of registry.gaveWay()) {
    const taken = registry.resource(gave.takenId);
    if (!taken || taken.deletedAt === null) registry.dropGaveWay(gave.takenId);
    else if (gave.changed || pulledWhole || touched.has(taken.id)) await returnTo(replica, gave, taken, pathOf(taken));
    else registry.together(() => deleteFirst(replica, gave, taken));
  }
}

/** The cloud left it alone: it is deleted there, before something else takes its name. */
function deleteFirst(replica: ReplicaState, gave: GaveWay, taken: ResourceRecord): void {
  const { registry } = replica;
  const seq = registry.enqueue(deleteOf(taken.id));
  const first = registry.firstOf(gave);
  if (first !== null) registry.requeueBehind(first, seq);
  registry.dropGaveWay(taken.id);
}

/** The cloud changed it meanwhile, so it comes back. */
async function returnTo(replica: ReplicaState, gave: GaveWay, taken: ResourceRecord, at: string | null): Promise<void> {
  const { registry } = replica;
  const path = at ?? taken.path;
  await releaseName(replica, gave, path);
  const folder = parentPathOf(path);
  if (!isRootPath(folder) && !registry.live(folder)) return;
  await queuedGivesWay(replica, taken.id, path);
  if (registry.live(path)) return void registry.enqueue(deleteOf(taken.id));
  const isTaken = await exists(replica, path);
  registry.together(() => {
    registry.place(entryOf(taken), path);
    if (isTaken) sharesItsName(replica, taken);
    else owes(replica, taken);
  });
}
