// What is made, moved, deleted and restored on this device, as commands for the cloud. The record always says where things
// stand here, so that each change builds on the one before, whether or not the cloud has heard of it yet.
import { isRootPath, isWorkspaceMemoryPath, nameAt, parentPathOf } from '@corvelane/protocol';
import { collisionKey, newResourceId, type ResourceKind } from '@corvelane/protocol/model/cloud/cloud-resources';
import { type CommandId, ContentEpoch, type ResourceId } from '@corvelane/protocol/model/vocabulary';
import type { StructuralOperation } from '../../engine/state.ts';
import { LARGEST_PAGE_BYTES } from '../../workspace/huge-pages.ts';
import { holdNow, identityNow, isFolderNow } from '../held-files.ts';
import { kindOf, nameProblem, type NamesIn, namesIn, unsendableName } from '../names.ts';
import { deleteOf, newRequest } from '../registry/commands.ts';
import { entryOf, type ResourceRecord } from '../registry/resource-record.ts';
import { hasText, keptOut, neverArrived, neverHeld, type ReplicaState, unsettled } from '../state.ts';
import { markTooLarge, owes } from '../transfers.ts';
import { forgetRefused } from './refused-creates.ts';

const FIRST_EPOCH = ContentEpoch.parse(1);

/** Records what was made, moved, deleted or restored here, and queues it for the cloud. */
export function record(replica: ReplicaState, operation: StructuralOperation): void {
  const { registry } = replica;
  if (!registry.binding()) return;
  registry.together(() => {
    if (operation.kind === 'moved') return recordMoveHere(replica, operation);
    if (keptOut(replica, operation.path)) return;
    if (operation.kind === 'created') recordCreateHere(replica, operation);
    else if (operation.kind === 'deleted') removedHere(replica, operation.path);
    else recordRestored(replica, operation);
  });
}

type OperationOf<Kind extends StructuralOperation['kind']> = Extract<StructuralOperation, { kind: Kind }>;

function recordCreateHere(replica: ReplicaState, { path, folder }: OperationOf<'created'>): void {
  const { registry } = replica;
  const there = registry.live(path);
  if (there && neverArrived(replica, path)) return sharesAName(replica, there);
  // Another program removed the old one a moment ago. Two texts of two files would be merged into one.
  if (there?.local && !folder) recordDeleted(replica, path);
  recordCreated(replica, path, folder ? 'folder' : kindOf(path));
}

function recordMoveHere(replica: ReplicaState, { from, to }: OperationOf<'moved'>): void {
  const leaves = keptOut(replica, to);
  const kind = replica.registry.live(from)?.kind;
  if (keptOut(replica, from)) {
    // To the cloud it is new, and so is all that a folder brings along.
    if (!leaves) replica.walkDue = true;
  } else if (leaves) removedHere(replica, from);
  else if (notTheClouds(replica, from)) {
    recordCreated(replica, to, isFolderNow(replica, to) ? 'folder' : kindOf(to));
  } else if (kind !== undefined && kind !== 'folder' && kind !== kindOf(to)) {
    // In the cloud a page stays a page.
    recordDeleted(replica, from);
    recordCreated(replica, to, kindOf(to));
  } else recordMoved(replica, from, to);
}

/** Records a new entry, with the folders above it that nobody told of. */
export function recordCreated(
  replica: ReplicaState,
  path: string,
  kind: ResourceKind,
  names: NamesIn = namesIn(replica),
): void {
  const { registry } = replica;
  if (isWorkspaceMemoryPath(path) || isRootPath(path)) return;
  const before = registry.live(path);
  const isReplaced = before?.local && (before.kind === 'folder') !== (kind === 'folder');
  if (before && !isReplaced) return;
  const identity = identityNow(replica, path);
  // Gone again. Recorded, it would pass for something that the cloud has and this device is to get.
  if (!identity) return;
  registry.together(() => {
    if (before) recordDeleted(replica, path);
    const folder = parentPathOf(path);
    if (!isRootPath(folder)) recordCreated(replica, folder, 'folder', names);
    // Without one, the cloud has not laid out the root yet, or would refuse the folder: the entry waits for it.
    const parent = registry.live(folder);
    if (!parent) return;
    const name = nameAt(path);
    const siblings = names(parent.id);
    // Those known from before may have other names by now.
    const problem = nameProblem(kind, name, siblings) && nameProblem(kind, name, namesIn(replica)(parent.id));
    if (problem) return registry.markUnsynced({ path, ...problem });
    // Other devices would get an empty page.
    if (kind === 'markdown' && identity.size > LARGEST_PAGE_BYTES) return markTooLarge(replica, path, identity.size);
    siblings.set(collisionKey(name), name);

    registry.clearUnsynced(path);
    const entry = { id: newResourceId(), parentId: parent.id, kind, name };
    registry.place({ ...entry, metadataRevision: 0, contentEpoch: FIRST_EPOCH }, path);
    registry.enqueue({ kind: 'create', request: { ...newRequest(), ...entry } });
    registry.holdLocal(entry.id, identity);
    if (kind === 'file') registry.queueUpload(entry.id, 0);
    else if (kind !== 'folder') registry.textWaits(entry.id, 'send');
  });
}

/** `outside`: by another program, which may choose names that the application refuses. */
export function recordMoved(replica: ReplicaState, from: string, to: string, outside = false): void {
  const { registry } = replica;
  registry.together(() => {
    const wasMarked = registry.clearUnsynced(from);
    if (wasMarked) replica.walkDue = true;
    const moved = registry.live(from);
    const parent = registry.live(parentPathOf(to));
    if (!moved || !parent) return;
    const holder = registry.live(to);
    const taken = holder?.id === moved.id ? null : holder;
    const given = taken && givesWay(replica, taken, moved);
    if (taken && !given) {
      if (neverHeld(taken)) return overNeverHeld(replica, moved, taken);
      recordDeleted(replica, to);
    }

    const name = nameAt(to);
    const place = (): void => registry.place({ ...entryOf(moved), parentId: parent.id, name }, to);
    if (registry.reviseRefusedCreate(moved.id, { name, parentId: parent.id })) return place();
    const problem = outside || wasMarked ? unsendableName(replica, moved, parent.id, name) : null;
    const command = queueMove(replica, moved, parent, problem ? null : name);
    place();
    if (problem) registry.markUnsynced({ path: to, ...problem });
    if (given) registry.giveWay({ takenId: taken.id, movedId: moved.id, commands: command ? [command] : [] });
  });
}

/**
 * While the application was closed a file took the name of another that is missing. Until the cloud has told what became
 * of the missing one, it only goes out of the way.
 */
function givesWay(
  { registry, absentAtStart }: ReplicaState,
  taken: ResourceRecord,
  { id, kind }: ResourceRecord,
): boolean {
  const isMissing = taken.metadataRevision > 0 && absentAtStart.has(taken.id);
  if (!isMissing || taken.kind === 'folder' || kind === 'folder' || registry.refusedCreate(id)) return false;
  registry.markDeleted(taken.id, new Date().toISOString());
  return absentAtStart.delete(taken.id);
}

/** The cloud has something under that name which is still to arrive: it stays, and the moved file becomes a clash with it. */
function overNeverHeld(replica: ReplicaState, moved: ResourceRecord, taken: ResourceRecord): void {
  recordDeleted(replica, moved.path);
  sharesAName(replica, taken);
}

/** Without a name where the cloud would refuse it. Answers the command's id, if there was anything to ask for. */
function queueMove(
  { registry }: ReplicaState,
  { id, parentId, name: before }: ResourceRecord,
  parent: ResourceRecord,
  name: string | null,
): CommandId | null {
  const request = newRequest();
  if (parentId !== null && parentId !== parent.id) {
    const isNamedSo = name === before && registry.queuedPlace(id)?.name === undefined;
    const named = name === null || isNamedSo ? {} : { name };
    const command = { ...request, parentId: parent.id, ...named };
    registry.enqueue({ kind: 'move', resourceId: id, request: command, from: parentId });
  } else if (name !== null && name !== before) {
    registry.enqueue({ kind: 'rename', resourceId: id, request: { ...request, name } });
  } else return null;
  return request.commandId;
}

/** One delete of a folder stands for everything below it. */
export function recordDeleted(replica: ReplicaState, path: string): void {
  const { registry } = replica;
  registry.together(() => {
    const gone = registry.live(path);
    if (!gone) return void registry.clearUnsynced(path);
    if (registry.refusedCreate(gone.id)) return forgetRefused(replica, gone);
    registry.markDeleted(gone.id, new Date().toISOString());
    registry.enqueue(deleteOf(gone.id));
  });
}

function removedHere(replica: ReplicaState, path: string): void {
  if (!notTheClouds(replica, path)) recordDeleted(replica, path);
}

/** What left the path was a file of this folder's own, under a name whose owner in the cloud is still to arrive. */
function notTheClouds(replica: ReplicaState, path: string): boolean {
  const due = replica.registry.live(path);
  if (!due || !neverHeld(due)) return false;
  owes(replica, due);
  return true;
}

function recordRestored(
  replica: ReplicaState,
  { path, originalPath, resourceId, sameDocument }: OperationOf<'restored'>,
): void {
  const { registry } = replica;
  // Something else may have been deleted from the same path since.
  const known = resourceId === undefined ? registry.trashed(originalPath) : registry.resource(resourceId as ResourceId);
  const folder = registry.live(parentPathOf(path));
  const isBack = known && known.deletedAt !== null && folder?.id === known.parentId && !registry.live(path);
  if (!isBack) return recordCreated(replica, path, kindOf(path));
  const name = nameAt(path);
  registry.enqueue({ kind: 'restore', resourceId: known.id, request: { ...newRequest(), name } });
  registry.place({ ...entryOf(known), name }, path);
  holdNow(replica, known.id, path);
  if (known.kind !== 'markdown') return;
  registry.textWaits(known.id, sameDocument && !unsettled(known) ? 'send' : 'rejoin');
}

/** The cloud's page or canvas and the file here are two: the cloud's wins when both are compared. */
export function sharesAName({ registry }: ReplicaState, resource: ResourceRecord): void {
  if (hasText(resource)) registry.textWaits(resource.id, 'clash');
}
