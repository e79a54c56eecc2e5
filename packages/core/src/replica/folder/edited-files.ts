import { statSync } from 'node:fs';
import { holdAnother, holdNow, identityNow, isSame } from '../held-files.ts';
import { clearMark } from '../names.ts';
import type { ResourceRecord } from '../registry/resource-record.ts';
import type { HeldFile } from '../registry/resources.ts';
import { hasText, type ReplicaState } from '../state.ts';
import { markTooLarge, overLimit } from '../transfers.ts';

/** Whether what this device last knew is no longer what the file says. Null: there is no file. */
export function isEdited(replica: ReplicaState, file: HeldFile): boolean | null {
  const there = identityNow(replica, file.path);
  if (!there) return null;
  if (file.kind === 'folder') return false;
  return !isSame(there, file.local) || (file.kind === 'file' && !isSent(file));
}

/** Whether the cloud has the bytes of the file that is held. */
const isSent = ({ local, heldSize, heldMs }: HeldFile): boolean =>
  local !== null && local.size === heldSize && inMs(local.mtimeNs) === heldMs;

/** As the file system tells it in that unit. */
const inMs = (ns: string): number => Number(ns.slice(0, -9)) * 1000 + Number(ns.slice(-9)) / 1e6;

/** Sees to it that the cloud gets what another program wrote into a file, page or canvas. */
export function takeEdit(replica: ReplicaState, resource: ResourceRecord): void {
  if (resource.kind === 'file') queueUploadIfEdited(replica, resource);
  else if (hasText(resource)) sendIfEdited(replica, resource);
  else holdNow(replica, resource.id, resource.path);
}

function sendIfEdited(replica: ReplicaState, resource: ResourceRecord): void {
  const { registry, engine, waiting } = replica;
  const { id, path, local } = resource;
  clearMark(replica, resource, 'unreadable');
  const there = identityNow(replica, path);
  if (!there || isSame(there, local)) return;
  // What an open page says goes through its live document.
  if (engine.pages.at.has(path)) return holdNow(replica, id, path);
  registry.holdEdited(id, there);
  waiting.emit();
}

function queueUploadIfEdited(replica: ReplicaState, file: ResourceRecord): void {
  const { registry, engine } = replica;
  const { id, path, local, held, fileVersion, wanted } = file;
  const there = statSync(engine.files.abs(path), { throwIfNoEntry: false });
  const identity = identityNow(replica, path);
  if (!there || !identity || there.isDirectory()) return;
  // The cloud keeps the version before.
  if (overLimit(replica, there.size)) return markTooLarge(replica, path, there.size);
  clearMark(replica, file, 'too_large');
  // The cloud's bytes are on their way, and this file is set aside for them.
  if (fileVersion === null && wanted !== null) return;
  const isHeld = local?.ino === identity.ino && held?.size === there.size && held.mtimeMs === there.mtimeMs;
  registry.together(() => {
    holdAnother(replica, file, identity);
    if (!isHeld) registry.queueUpload(id, fileVersion ?? 0);
  });
}
