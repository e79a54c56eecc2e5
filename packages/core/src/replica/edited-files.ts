import { statSync } from 'node:fs';
import { holdNow, identityNow, isSame } from './held-files.ts';
import { clearMark } from './names.ts';
import type { HeldFile } from './registry/resources.ts';
import type { ResourceRecord } from './registry/resource-record.ts';
import { hasText, type ReplicaState } from './state.ts';
import { markTooLarge, overLimit } from './transfers.ts';

const sizeAndTime = ({ engine }: ReplicaState, path: string): { size: number; mtimeMs: number } | null => {
  const found = statSync(engine.files.abs(path), { throwIfNoEntry: false });
  return found && !found.isDirectory() ? found : null;
};

/** Whether what this device last knew is no longer what the file says. Null: there is no file. */
export function isEdited(replica: ReplicaState, file: HeldFile): boolean | null {
  if (file.kind === 'file') {
    const there = sizeAndTime(replica, file.path);
    return there && !(there.size === file.heldSize && there.mtimeMs === file.heldMs);
  }
  const there = identityNow(replica, file.path);
  return there && file.kind !== 'folder' && !isSame(there, file.local);
}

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
  const { registry } = replica;
  const { id, path, held, fileVersion, wanted } = file;
  const there = sizeAndTime(replica, path);
  if (!there) return;
  // The cloud keeps the version before.
  if (overLimit(replica, there.size)) return markTooLarge(replica, path, there.size);
  clearMark(replica, file, 'too_large');
  // The cloud's bytes are on their way, and this file is set aside for them.
  if (fileVersion === null && wanted !== null) return;
  registry.together(() => {
    holdNow(replica, id, path);
    const isHeld = held?.size === there.size && held.mtimeMs === there.mtimeMs;
    if (!isHeld) registry.queueUpload(id, fileVersion ?? 0);
  });
}
