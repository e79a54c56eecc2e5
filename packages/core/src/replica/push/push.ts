// Sends what this device owes the cloud, in the order in which it was done here. What cannot go yet waits; what the cloud
// refuses stays for the person, and keeps nothing else from going.
import { type CommandErrorCode, newCommandId } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { CommandRefused } from '@corvelane/storage/cloud/failures';
import { upload } from '../files/uploads.ts';
import { pull } from '../pull/pull.ts';
import { deleteOf, type ReplicaCommand, resourceIdOf } from '../registry/commands.ts';
import type { QueuedCommand } from '../registry/outbox.ts';
import { note, type ReplicaState, stopIfAsked, workspaceId } from '../state.ts';
import { markTooLarge, overLimit } from '../transfers.ts';
import { forgetRefused, takeFreeNames } from './refused-creates.ts';

/** Creates and uploads, which do not depend on each other's order. */
const AT_ONCE = 8;

/** One way through the queue. */
interface Pass {
  /** Outlasts the pass: commands whose name was asked for a second time. */
  readonly askedAgain: Set<number>;
  sent: number;
  /** Nothing more goes out about these. */
  readonly held: Set<ResourceId>;
  /** Refused for their names, and how much had been sent by then: what went later may have freed one. */
  readonly names: { seq: number; sent: number; path: string }[];
  isOneMoreDue: boolean;
  isBehind: boolean;
}

export async function push(replica: ReplicaState): Promise<void> {
  await takeFreeNames(replica);
  const askedAgain = new Set<number>();
  for (;;) {
    const pass: Pass = {
      askedAgain,
      sent: 0,
      held: new Set<ResourceId>(),
      names: [],
      isOneMoreDue: false,
      isBehind: false,
    };
    await sendAll(replica, pass);
    if (pass.isBehind) await pull(replica);
    const hasFreed = askForNamesAgain(replica, pass);
    // What was sent may be what the others waited for.
    if (!hasFreed && !pass.isOneMoreDue && (pass.sent === 0 || pass.held.size === 0)) return;
  }
}

async function sendAll(replica: ReplicaState, pass: Pass): Promise<void> {
  const underway = new Map<ResourceId, Promise<void>>();
  const all = (): Promise<unknown> => Promise.all(underway.values());
  let failure: { error: unknown } | null = null;
  for (const { seq, command } of replica.registry.pending()) {
    const isAlone = command.kind !== 'create' && command.kind !== 'upload';
    if (isAlone) await all();
    while (underway.size >= AT_ONCE) await Promise.race(underway.values());
    if (failure) break;
    const id = resourceIdOf(command);
    const folder = command.kind === 'create' ? [command.request.parentId] : [];
    const needed = [id, ...folder].flatMap((each) => underway.get(each) ?? []);
    const sending = Promise.all(needed)
      .then(() => (failure ? undefined : send(replica, pass, seq)))
      .catch((error: unknown) => void (failure ??= { error }))
      .finally(() => underway.get(id) === sending && underway.delete(id));
    underway.set(id, sending);
    if (isAlone) await sending;
  }
  await all();
  if (failure) throw (failure as { error: unknown }).error;
}

async function send(replica: ReplicaState, pass: Pass, seq: number): Promise<void> {
  stopIfAsked(replica);
  const { registry } = replica;
  // Read anew: it may have been settled since, or ask for another name.
  const queued = registry.queued(seq);
  if (!queued || queued.code !== null || isOvertaken(replica, queued)) return;
  const { command } = queued;
  const id = resourceIdOf(command);
  if (pass.held.has(id) || waits(replica, queued)) return void pass.held.add(id);
  if (await isTooLargeToCreate(replica, command)) return;
  try {
    if (command.kind === 'upload') {
      const outcome = await upload(replica, seq, command);
      if (outcome === 'later') return;
      pass.isBehind ||= outcome === 'behind';
    } else await sendCommand(replica, seq, command);
    pass.sent += 1;
    replica.waiting.emit();
  } catch (error) {
    if (!(error instanceof CommandRefused)) throw error;
    await takeRefusal(replica, pass, queued, error.code);
  }
}

/** Where it was to go does not matter any more: a delete follows, and settles it. */
const isOvertaken = ({ registry }: ReplicaState, { command }: QueuedCommand): boolean =>
  (command.kind === 'rename' || command.kind === 'move') &&
  registry.queuedFor(command.resourceId).at(-1)?.command.kind === 'delete';

/** The cloud hears of nothing whose create, or whose folder's create, it has not accepted. */
function waits({ registry }: ReplicaState, { seq, command }: QueuedCommand): boolean {
  const id = resourceIdOf(command);
  const isUnknown = (resource: ResourceId): boolean => registry.resource(resource)?.metadataRevision === 0;
  if (registry.waitsForGaveWay(id, seq)) return true;
  if (command.kind === 'create') return isUnknown(command.request.parentId);
  return isUnknown(id) || (command.kind === 'move' && isUnknown(command.request.parentId));
}

/** Such a file gets no place in the cloud. It is found as new once it is smaller. */
async function isTooLargeToCreate(replica: ReplicaState, command: ReplicaCommand): Promise<boolean> {
  const { registry, engine } = replica;
  const file = command.kind === 'create' && command.request.kind === 'file' && registry.resource(command.request.id);
  const there = file && (await engine.files.disk.stat(file.path).catch(() => null));
  if (!there || !overLimit(replica, there.size)) return false;
  registry.together(() => {
    registry.dropCommands(file.id);
    registry.forget(file.id);
    markTooLarge(replica, file.path, there.size);
  });
  return true;
}

async function sendCommand(
  replica: ReplicaState,
  seq: number,
  command: Exclude<ReplicaCommand, { kind: 'upload' }>,
): Promise<void> {
  const { registry, client } = replica;
  const receipt = await client.send(workspaceId(replica), command);
  const id = resourceIdOf(command);
  const revision = 'resourceId' in receipt ? receipt.metadataRevision : null;
  const isOld = revision !== null && revision < (registry.resource(id)?.metadataRevision ?? 0);
  if (isOld && command.kind !== 'create') {
    // The answer to an earlier try, which somebody else has undone since. It is asked for anew.
    const renewed = { ...command, request: { ...command.request, commandId: newCommandId() } } as typeof command;
    registry.rewrite(seq, renewed);
    return sendCommand(replica, seq, renewed);
  }
  const path = pathOf(replica, command);
  registry.together(() => {
    if (revision !== null && !isOld) registry.accepted(id, revision);
    registry.settle(seq);
    if (command.kind === 'delete' && !registry.restoreQueued(id)) registry.dropAsked(id);
    registry.dropSuperseded(seq, command);
  });
  note(replica, 'uploaded', path, command.kind);
}

const pathOf = ({ registry }: ReplicaState, command: ReplicaCommand): string =>
  registry.resource(resourceIdOf(command))?.path ?? '';

async function takeRefusal(
  replica: ReplicaState,
  pass: Pass,
  { seq, command }: QueuedCommand,
  code: CommandErrorCode,
): Promise<void> {
  const { registry } = replica;
  const id = resourceIdOf(command);
  if (command.kind !== 'create' && isMoot(replica, command, code)) {
    pass.isOneMoreDue = true;
    return settleMoot(replica, seq, command);
  }
  if (code === 'id_unavailable') {
    // An earlier try has made it, though the answer never came. Where it stands by now the whole workspace tells.
    return registry.together(() => {
      registry.settle(seq);
      registry.accepted(id, 1);
      registry.doubt();
    });
  }
  const path = pathOf(replica, command);
  const isLastWord = command.kind === 'create' || registry.lastPlace(id, seq);
  if (code === 'name_unavailable' && isLastWord && !pass.askedAgain.has(seq)) {
    pass.names.push({ seq, sent: pass.sent, path });
  } else note(replica, 'refused', path, code);
  registry.refuse(seq, code);
  if (command.kind === 'create') pass.isOneMoreDue ||= reviseCreate(replica, seq, command, code);
  if (code === 'permission_denied') await setAsideTexts(replica, path);
}

/** The cloud does not have it any more, or this device has deleted it since: no retry helps. */
function isMoot({ registry }: ReplicaState, command: ReplicaCommand, code: CommandErrorCode): boolean {
  const isPlaced = command.kind === 'rename' || command.kind === 'move' || command.kind === 'restore';
  return code === 'not_found' || (isPlaced && registry.resource(resourceIdOf(command))?.deletedAt !== null);
}

function settleMoot({ registry }: ReplicaState, seq: number, command: ReplicaCommand): void {
  const id = resourceIdOf(command);
  registry.together(() => {
    registry.settle(seq);
    if (command.kind === 'delete') return;
    if (typeof registry.resource(id)?.deletedAt !== 'string') return registry.doubt();
    if (command.kind === 'restore' || registry.isQueued(id, 'delete')) return;
    registry.enqueue(deleteOf(id));
  });
}

/** Answers whether the create asks for something else by now, and so goes again. */
function reviseCreate(
  replica: ReplicaState,
  seq: number,
  { request }: Extract<ReplicaCommand, { kind: 'create' }>,
  code: CommandErrorCode,
): boolean {
  const { registry } = replica;
  return registry.together(() => {
    const resource = registry.resource(request.id);
    if (resource && resource.deletedAt !== null) {
      forgetRefused(replica, resource);
      return false;
    }
    if (code === 'not_found') registry.doubt();
    registry.reviseRefusedCreate(request.id, null);
    const revised = registry.queued(seq)?.command;
    if (revised?.kind !== 'create') return false;
    const { name, parentId } = revised.request;
    if (name === request.name && parentId === request.parentId) return false;
    registry.retry(seq);
    return true;
  });
}

/** The person may change nothing in the cloud: what the pages say here is kept for them. */
async function setAsideTexts(replica: ReplicaState, path: string): Promise<void> {
  const { registry, engine } = replica;
  const concerned = registry.live(path);
  if (!concerned) return;
  for (const { id, kind, path: page } of [concerned, ...registry.liveBelow(path)]) {
    if (kind !== 'markdown' || !(await engine.files.disk.exists(page))) continue;
    const origin = { reason: 'permission_denied', resourceId: id } as const;
    await engine.recovery.put(page, { file: engine.files.abs(page) }, origin);
    note(replica, 'recovered', page, 'permission_denied');
  }
}

/** Answers whether a name may have become free. */
function askForNamesAgain(replica: ReplicaState, { names, sent, askedAgain }: Pass): boolean {
  let isAnyFree = false;
  for (const refused of names) {
    if (sent > refused.sent) {
      askedAgain.add(refused.seq);
      replica.registry.retry(refused.seq);
      isAnyFree = true;
    } else note(replica, 'refused', refused.path, 'name_unavailable');
  }
  return isAnyFree;
}
