// What was made here under a name that the cloud refused. It has no such resource, and none of those made inside it.
import { childPathOf, isUnderFolder } from '@corvelane/protocol';
import { moveOnDisk } from '../pull/disk-moves.ts';
import { freeNameIn } from '../pull/make-way.ts';
import { deleteOf } from '../registry/commands.ts';
import { entryOf, type ResourceRecord } from '../registry/resource-record.ts';
import type { ReplicaState } from '../state.ts';

/** It was deleted here: nothing is sent for it, and what the cloud has of its contents is deleted where the cloud has it. */
export function forgetRefused({ registry }: ReplicaState, refused: ResourceRecord): void {
  const { id, path, deletedAt } = refused;
  const inside = registry.resources().filter((other) => {
    return other.id !== id && isUnderFolder(path, other.path) && other.deletedAt === deletedAt;
  });
  const deleted: string[] = [];
  registry.together(() => {
    for (const each of [refused, ...inside]) {
      if (registry.createQueued(each.id)) {
        registry.dropCommands(each.id);
        registry.forget(each.id);
      } else if (!deleted.some((folder) => isUnderFolder(folder, each.path))) {
        registry.dropCommands(each.id);
        registry.markDeleted(each.id, new Date().toISOString());
        registry.enqueue(deleteOf(each.id));
        deleted.push(each.path);
      }
    }
  });
}

/**
 * Whoever has the name in the cloud has arrived by now, and what could yield to it did. Whatever is left takes a free name
 * beside it.
 */
export async function takeFreeNames(replica: ReplicaState): Promise<void> {
  const { registry } = replica;
  for (const { seq, command, code } of registry.refused()) {
    if (command.kind !== 'create') continue;
    const refused = registry.resource(command.request.id);
    if (!refused) registry.settle(seq);
    else if (refused.deletedAt !== null) forgetRefused(replica, refused);
    else if (code === 'name_unavailable') await setBeside(replica, refused);
  }
}

async function setBeside(replica: ReplicaState, refused: ResourceRecord): Promise<void> {
  const { registry } = replica;
  const { id, kind, name: before, parentId, path } = refused;
  const folder = parentId && registry.resource(parentId);
  if (!folder || folder.deletedAt !== null) return;
  const name = await freeNameIn(replica, folder, kind, before, [before]);
  const beside = childPathOf(folder.path, name);
  await moveOnDisk(replica, path, beside);
  registry.together(() => {
    registry.place({ ...entryOf(refused), name }, beside);
    registry.reviseRefusedCreate(id, { name, parentId: folder.id });
  });
}
