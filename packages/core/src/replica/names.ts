// Which names the cloud takes. What it would refuse stays on this device, with a mark by which the person can mend it.
import { isCanvasPath, isPagePath } from '@corvelane/protocol';
import { collisionKey, type ResourceKind, resourceNameProblem } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { UnsyncedFile, UnsyncedReason } from '@corvelane/protocol/model/cloud/cloud-sync';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import type { ResourceRecord } from './registry/resource-record.ts';
import { suggestedName } from './registry/unsynced.ts';
import type { ReplicaState } from './state.ts';

export function kindOf(path: string): Exclude<ResourceKind, 'folder'> {
  if (isPagePath(path)) return 'markdown';
  return isCanvasPath(path) ? 'canvas' : 'file';
}

/** The names in a folder, each under the form in which two of them collide. */
export type SiblingNames = Map<string, string>;
export type NamesIn = (folder: ResourceId) => SiblingNames;

export const namesIn =
  ({ registry }: ReplicaState): NamesIn =>
  (folder) =>
    new Map(registry.childNames(folder).map((name) => [collisionKey(name), name]));

/** For whoever asks about thousands of siblings, and adds to the answer what it adds to the folder. */
export function namesInOnce(replica: ReplicaState): NamesIn {
  const known = new Map<ResourceId, SiblingNames>();
  const read = namesIn(replica);
  return (folder) => {
    const names = known.get(folder) ?? read(folder);
    known.set(folder, names);
    return names;
  };
}

type NameProblem = Omit<UnsyncedFile, 'path'>;

export function nameProblem(kind: ResourceKind, name: string, siblings: SiblingNames): NameProblem | null {
  const reason = reasonAgainst(kind, name, siblings);
  if (reason === null) return null;
  const suggestion = suggestedName(kind, name, Array.from(siblings.values()));
  return { reason, folder: kind === 'folder', ...(suggestion !== null && { suggestion }) };
}

function reasonAgainst(kind: ResourceKind, name: string, siblings: SiblingNames): UnsyncedReason | null {
  if (resourceNameProblem(kind, name) !== null) return 'unsafe_name';
  return (siblings.get(collisionKey(name)) ?? name) === name ? null : 'name_clash';
}

/** Why the resource cannot have this name in that folder, as far as the cloud goes. */
export function unsendableName(
  replica: ReplicaState,
  { kind, parentId, name: before }: ResourceRecord,
  folder: ResourceId,
  name: string,
): NameProblem | null {
  const siblings = namesIn(replica)(folder);
  if (folder === parentId) siblings.delete(collisionKey(before));
  return nameProblem(kind, name, siblings);
}

/** The file is small enough or readable again. Its name may still be one that the cloud refuses. */
export function clearMark(replica: ReplicaState, resource: ResourceRecord, reason: UnsyncedReason): void {
  const { registry } = replica;
  const { path, parentId, name } = resource;
  registry.together(() => {
    if (!registry.clearUnsyncedFor(path, reason) || parentId === null) return;
    const problem = unsendableName(replica, resource, parentId, name);
    if (problem) registry.markUnsynced({ path, ...problem });
  });
}
