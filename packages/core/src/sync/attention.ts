// What sync cannot settle without the person. It is read from where it lies: set-aside content, refused commands, and files
// that another application holds open.
import { childPathOf, isCanvasPath, isPagePath, parentPathOf, RpcError } from '@corvelane/protocol';
import type { AttentionReason } from '@corvelane/protocol/model/cloud/attention-reasons';
import { resourceNameProblem } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { AttentionChoice, AttentionErrorCode, AttentionItem } from '@corvelane/protocol/model/cloud/cloud-sync';
import { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { isFileInUse } from '@corvelane/protocol/util/file-in-use';
import { kindOf } from '../replica/names.ts';
import { resourceIdOf } from '../replica/registry/commands.ts';
import type { QueuedCommand } from '../replica/registry/outbox.ts';
import type { ResourceRecord } from '../replica/registry/resource-record.ts';
import { type RecoveryEntry, RecoveryEntryMissing } from '../trash/recovery.ts';
import { following, type SyncState } from './state.ts';

/**
 * An item's id tells where it is kept: these prefixes stand before a command's sequence number or
 * a resource's id, and an id without either is that of a recovery entry. itemOf writes them and
 * `find` reads them back, so the two must agree.
 */
const COMMAND_PREFIX = 'outbox:';
const INCOMING_PREFIX = 'incoming:';

/** In the order in which they are offered. */
const CHOICES: Readonly<Record<AttentionReason, readonly AttentionChoice[]>> = {
  binary_conflict: ['discard', 'retry', 'keep_both', 'review'],
  permission_denied: ['retry', 'review', 'save_copy', 'discard'],
  read_only: ['retry', 'review', 'save_copy', 'discard'],
  refused: ['retry', 'discard'],
  file_in_use: ['retry'],
  already_in_workspace: ['discard', 'retry', 'keep_both', 'review'],
};
/** The window carries these out. */
const OF_THE_WINDOW: ReadonlySet<AttentionChoice> = new Set(['review', 'save_copy']);

type Source = Pick<SyncState, 'engine' | 'registry'>;
/**
 * Keeps the underlying record next to its kind, because settling needs more of it than the item
 * shows.
 */
type Found =
  | { kind: 'candidate'; entry: RecoveryEntry }
  | { kind: 'command'; queued: QueuedCommand }
  | { kind: 'incoming'; file: ResourceRecord };

/** Earliest first. */
export async function listAttention(sync: Source): Promise<AttentionItem[]> {
  const { engine, registry } = sync;
  const found: Found[] = [
    ...(await engine.recovery.list()).map((entry): Found => ({ kind: 'candidate', entry })),
    ...registry.refused().map((queued): Found => ({ kind: 'command', queued })),
    ...registry.wanted().map((file): Found => ({ kind: 'incoming', file })),
  ];
  const items = found.map((each) => itemOf(sync, each));
  // Gives 1, -1 or 0. Items of the same time keep the order in which they were gathered:
  // candidates, then commands, then incoming files.
  return items.toSorted((one, other) => Number(one.at > other.at) - Number(one.at < other.at));
}

function itemOf(sync: Source, found: Found): AttentionItem {
  if (found.kind === 'candidate') return candidate(sync, found.entry);
  if (found.kind === 'command') {
    // The path is empty when the registry has no record of the resource. A refused create offers
    // only a retry, so settleCommand is never asked to drop one.
    const { seq, command, code, createdAt } = found.queued;
    return {
      id: COMMAND_PREFIX + seq,
      kind: 'command',
      path: sync.registry.resource(resourceIdOf(command))?.path ?? '',
      at: createdAt,
      reason: 'refused',
      ...(code && { code }),
      choices: command.kind === 'create' ? ['retry'] : [...CHOICES.refused],
    };
  }
  const { id, path, wanted } = found.file;
  const choices = [...CHOICES.file_in_use];
  // `wanted` is set here: `find` checks for it, and the list takes its files from
  // registry.wanted().
  return { id: INCOMING_PREFIX + id, kind: 'incoming', path, at: wanted!.at, reason: 'file_in_use', choices };
}

function candidate({ registry }: Source, { id, origin, candidatePath }: RecoveryEntry): AttentionItem {
  const { reason, at, baseVersion } = origin;
  const resource = resourceNamed(registry, origin.resourceId);
  const isPage = isPagePath(origin.path);
  const here = resource?.fileVersion ?? null;
  // The recorded version counts only if it is newer than the one the candidate was based on. With
  // base 3 and record 5 it is 5, with base 3 and record 3 it is null. A missing base counts as 0.
  const headVersion = here !== null && here > (baseVersion ?? 0) ? here : null;
  const isMergedAsText = isPage || isCanvasPath(origin.path);
  // Pages and canvases can always be retried where the reason allows it. Other files need a newer
  // version to retry against: a picture in a binary conflict with base 3 and record 3 is left with
  // discard, keep_both and review.
  const choices = CHOICES[reason].filter((choice) => choice !== 'retry' || isMergedAsText || headVersion !== null);
  // A resource that was moved is shown where it is now, and one that is deleted or unknown where
  // the candidate came from. That path is also where a retry writes.
  return {
    id,
    kind: 'candidate',
    path: resource && resource.deletedAt === null ? resource.path : origin.path,
    at,
    reason,
    ...(baseVersion !== undefined && { baseVersion }),
    ...(reason === 'binary_conflict' && { headVersion }),
    candidatePath,
    content: isPage ? 'text' : 'bytes',
    choices,
  };
}

/**
 * An id that is absent or malformed gives null instead of an error, so callers treat it like an
 * unknown resource.
 */
function resourceNamed(registry: Source['registry'], id: string | undefined): ResourceRecord | null {
  const read = ResourceId.safeParse(id);
  return read.success ? registry.resource(read.data) : null;
}

async function find({ engine, registry }: Source, id: string): Promise<Found | null> {
  if (id.startsWith(COMMAND_PREFIX)) {
    const place = id.slice(COMMAND_PREFIX.length);
    // Fifteen digits stay below the largest integer that a number holds exactly. Anything else
    // after the prefix, such as "12x" or nothing, finds no command.
    const queued = /^\d{1,15}$/.test(place) ? registry.queued(Number(place)) : null;
    // A command without a code has not been refused, so there is nothing to settle, even if its
    // number exists.
    return queued?.code ? { kind: 'command', queued } : null;
  }
  if (id.startsWith(INCOMING_PREFIX)) {
    const file = resourceNamed(registry, id.slice(INCOMING_PREFIX.length));
    // The file may have arrived or been deleted since the list was read, and then it no longer
    // waits.
    return file?.wanted && file.deletedAt === null ? { kind: 'incoming', file } : null;
  }
  const entry = await engine.recovery.entry(id);
  return entry && { kind: 'candidate', entry };
}

const refusal = (code: AttentionErrorCode, sentence: string): RpcError => new RpcError(sentence, code);
const unknown = (id: string): RpcError => refusal('unknown_item', `nothing waits as ${id}`);

/** Carries out the person's choice. Answers whether it takes a round for it to show. */
export async function settleAttention(
  sync: SyncState,
  id: string,
  choice: AttentionChoice,
  name?: string,
): Promise<boolean> {
  const found = await find(sync, id);
  if (!found) throw unknown(id);
  // Built anew from the present state, so a choice that was listed earlier can be gone by now. The
  // window's own choices are listed but refused here.
  const item = itemOf(sync, found);
  if (!item.choices.includes(choice) || OF_THE_WINDOW.has(choice)) {
    throw refusal('choice_not_offered', `${choice} is not something ${id} offers here`);
  }
  try {
    if (found.kind === 'command') await settleCommand(sync, found.queued, choice);
    else if (found.kind === 'incoming') await following(sync).replica.retryWanted(found.file.id);
    else await settleCandidate(sync, found.entry, item.path, choice, name);
  } catch (error) {
    // The entry can vanish between finding and settling it, which is answered like an id that was
    // never there. A file held open gets its own code, and other errors pass through unchanged.
    if (error instanceof RecoveryEntryMissing) throw unknown(id);
    if (isFileInUse(error)) throw refusal('file_in_use', `another application holds ${item.path}`);
    throw error;
  }
  // A candidate is settled on this computer by the time this returns. The other two are only
  // marked and need the next round.
  return found.kind !== 'candidate';
}

async function settleCandidate(
  sync: SyncState,
  { id, origin }: RecoveryEntry,
  path: string,
  choice: AttentionChoice,
  name: string | undefined,
): Promise<void> {
  // At most one of these writes, and a discard does neither. The entry is removed last: if a write
  // fails or the name is turned down, the set-aside content is still there for another try.
  if (choice === 'retry') await writeCandidate(sync, id, path);
  if (choice === 'keep_both') await writeCandidate(sync, id, await placeBeside(sync, origin.path, path, name));
  await sync.engine.recovery.remove(id);
}

async function placeBeside({ engine }: SyncState, from: string, path: string, name = ''): Promise<string> {
  if (!name) throw refusal('name_required', 'keeping both needs a name for this copy');
  // The kind comes from where the candidate was set aside, while the folder is that of the item's
  // present path. For "a/b.png" and the name "c.png" the target is "a/c.png".
  const kind = kindOf(from);
  const what = { markdown: 'page', canvas: 'canvas', file: 'file' }[kind];
  if (resourceNameProblem(kind, name)) throw refusal('invalid_name', `${name} cannot name a ${what}`);
  const target = childPathOf(parentPathOf(path), name);
  // Looked up before writing, so that keeping both never replaces a third file.
  if (await engine.files.exists(target)) throw refusal('name_unavailable', `${target} already exists`);
  return target;
}

/** As the person's own change, which then syncs like any other. */
async function writeCandidate({ engine, actor }: SyncState, id: string, path: string): Promise<void> {
  const { recovery } = engine;
  if (isPagePath(path)) await engine.pageWrite(path, await recovery.readText(id), actor);
  else if (isCanvasPath(path)) await engine.fileWrite(path, await recovery.readText(id), actor);
  else await engine.fileWriteBinary(path, await recovery.readBytes(id), actor);
}

/**
 * A retry hands the same command back to the registry. Discarding an upload has its own way, since
 * the file's bytes stay here. Any other command is dropped, and the registry is put in doubt along
 * with it.
 */
async function settleCommand(sync: SyncState, { seq, command }: QueuedCommand, choice: AttentionChoice): Promise<void> {
  const { registry, followed } = sync;
  if (choice === 'retry') return registry.retry(seq);
  if (command.kind === 'upload') return keepUnsent(sync, seq, command.resourceId);
  // Settling and doubting belong in one step: were the command gone without the doubt, nothing
  // would show that this side differs from the cloud.
  const drop = (): void =>
    registry.together(() => {
      registry.settle(seq);
      // The name and place here are not the cloud's any more, and no change will tell them.
      registry.doubt();
    });
  drop();
  // Without a followed workspace no round can be running, and the doubt just recorded is enough.
  if (!followed) return;
  // A round under way may just be storing how far it has read.
  const { serially } = await import('../replica/state.ts');
  // Doubts once more in the replica's own queue, so that it comes after whatever is being stored
  // there. It is not waited for, and a failure is ignored because the command has already been
  // dropped.
  serially(followed.replica.state, () => followed.registry.doubt()).catch(() => undefined);
}

/** The file counts as held as it is now, and goes up again only after its next change. */
async function keepUnsent({ engine, registry }: SyncState, seq: number, id: ResourceId): Promise<void> {
  const { readLocal } = await import('../replica/files/local-bytes.ts');
  const file = registry.resource(id);
  // Read before the registry is touched, because the step below cannot wait. A file that is
  // deleted or unknown gives null, and then only the command is settled.
  const here = file?.deletedAt === null ? await readLocal({ engine }, file) : null;
  registry.together(() => {
    // The version number stays as it was. Only the content that counts as held changes.
    if (here) registry.holdVersion(id, file!.fileVersion, here);
    registry.settle(seq);
  });
}

export async function candidateText({ engine }: SyncState, id: string): Promise<string> {
  try {
    return await engine.recovery.readText(id);
  } catch (error) {
    // Gives the same unknown_item error as settleAttention, so a caller can treat a vanished entry
    // alike in both.
    throw error instanceof RecoveryEntryMissing ? unknown(id) : error;
  }
}
