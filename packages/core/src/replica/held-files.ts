// Which file is whose. Every resource knows the identity of its own file, by which it is found under another name and told
// from whatever else may come to stand at its path.
import { statSync } from 'node:fs';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import type { FileIdentity } from '@corvelane/storage';
import { diskText } from '../engine/writing/disk-text.ts';
import type { ResourceRecord } from './registry/resource-record.ts';
import { isRemoteChange } from './remote-changes.ts';
import { hasText, keptOut, type ReplicaState, unsettled } from './state.ts';

/** What tells the file at a path from others, at once: nothing else happens between the look and what is made of it. */
export function identityNow({ engine }: ReplicaState, path: string): FileIdentity | null {
  const found = statSync(engine.files.abs(path), { bigint: true, throwIfNoEntry: false });
  return found ? { ino: String(found.ino), size: Number(found.size), mtimeNs: String(found.mtimeNs) } : null;
}

export const isFolderNow = ({ engine }: ReplicaState, path: string): boolean =>
  statSync(engine.files.abs(path), { throwIfNoEntry: false })?.isDirectory() === true;

/** For what was just recorded at a path, in the same write: the file there is its own. */
export function holdNow(replica: ReplicaState, id: ResourceId, path: string): void {
  const identity = identityNow(replica, path);
  if (identity) replica.registry.holdLocal(id, identity);
}

/** Another file stands for a resource now. It may be just as long and just as old, so that its bytes have to be read. */
export function holdAnother({ registry }: ReplicaState, resource: ResourceRecord, identity: FileIdentity): void {
  const { id, kind, local, held, fileVersion } = resource;
  registry.together(() => {
    registry.holdLocal(id, identity);
    if (kind !== 'file' || !held || !local || local.ino === identity.ino) return;
    registry.holdVersion(id, fileVersion, { ...held, mtimeMs: UNREAD });
  });
}
/** No file was written then. */
const UNREAD = -1;

/** The file at the resource's path is its own. */
export async function holdsFile(replica: ReplicaState, id: ResourceId): Promise<void> {
  const resource = replica.registry.resource(id);
  if (!resource || resource.deletedAt !== null) return;
  const { disk } = replica.engine.files;
  if (!resource.local && resource.metadataRevision > 0) {
    const there = await disk.stat(resource.path).catch(() => null);
    if (there && there.directory !== (resource.kind === 'folder')) return;
    await disk.respell(resource.path);
  }
  const identity = await disk.identity(resource.path);
  if (identity && isLiveAt(replica, resource)) replica.registry.holdLocal(id, identity);
}

/**
 * The page's file says what this device and the cloud agreed on, so that nothing is owed. If somebody wrote it since, that
 * is still to be sent.
 */
export async function holdsText(replica: ReplicaState, id: ResourceId, text: string): Promise<void> {
  const { engine, registry } = replica;
  const page = registry.resource(id);
  if (!page || page.deletedAt !== null) return;
  // In this order: a write after the first look is seen by the second, or by the next round.
  const identity = await engine.files.disk.identity(page.path);
  if (!identity || !isLiveAt(replica, page)) return;
  if (diskText(engine, page.path)?.text !== text) return registry.holdEdited(id, identity);
  registry.together(() => {
    registry.textSettled(id);
    registry.holdLocal(id, identity);
  });
}

const isLiveAt = ({ registry }: ReplicaState, { id, path }: ResourceRecord): boolean => registry.live(path)?.id === id;

/** The same while other work goes on. Whoever needs to know awaits `noteHeld`. */
export function holdSoon(replica: ReplicaState, id: ResourceId): void {
  replica.holding.push(holdsFile(replica, id).catch(() => undefined));
}

/** A file was written again, which gives it a new identity. */
export function heldAgain(replica: ReplicaState, path: string): void {
  const resource = replica.registry.live(path);
  if (!resource?.local || keptOut(replica, path) || replica.absentAtStart.has(resource.id)) return;
  replica.holding.push(holdsAgain(replica, resource, !isRemoteChange()).catch(() => undefined));
}

async function holdsAgain(replica: ReplicaState, resource: ResourceRecord, isOwn: boolean): Promise<void> {
  const { engine, registry, noticed } = replica;
  const { id, path, local } = resource;
  if (noticed.has(path)) return;
  const identity = await engine.files.disk.identity(path);
  if (!identity || noticed.has(path) || !isLiveAt(replica, resource)) return;
  const owner = registry.heldAs(identity.ino);
  // Its identity and text are taken only once it is clear which file belongs to whom.
  if (owner && owner.id !== id) return replica.noticeLater(path);
  const isEdited = isOwn && hasText(resource) && !unsettled(resource) && !engine.pages.at.has(path);
  if (isEdited && !isSame(identity, local)) registry.holdEdited(id, identity);
  else if (isOwn) holdAnother(replica, registry.resource(id)!, identity);
  else registry.holdLocal(id, identity);
}

/** Whether a file was written since. */
export const isSame = (one: FileIdentity | null, other: FileIdentity | null): boolean =>
  one !== null && other !== null && one.ino === other.ino && one.size === other.size && one.mtimeNs === other.mtimeNs;

/** Settles which files are held, for all whose content this device has. A page's is held once its text has settled. */
export async function noteHeld(replica: ReplicaState): Promise<void> {
  await Promise.all(replica.holding.splice(0));
  for (const { id, kind, path, held, head, fileVersion, textWaiting } of replica.registry.unheld()) {
    if (kind === 'markdown' || keptOut(replica, path)) continue;
    const isHere =
      kind === 'folder' ||
      (kind === 'canvas' && held !== null && textWaiting !== 'clash') ||
      (kind === 'file' && held !== null && head !== null && head.version === fileVersion);
    if (isHere) await holdsFile(replica, id);
  }
}
