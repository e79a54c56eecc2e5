// Pages open in an editor share the live document of the cloud while they are open.
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { relayAccess } from '@corvelane/storage/cloud/relay';
import type { YjsShadowDoc } from '../../documents/shadow-doc.ts';
import { holdSoon } from '../held-files.ts';
import { keptOut, type ReplicaState, unsettled } from '../state.ts';
import { markUnsent } from '../transfers.ts';
import { RelayLink } from './relay-link.ts';

/** Null while the person's access is not proven in this session. */
export function relayLink(replica: ReplicaState): RelayLink | null {
  const binding = replica.registry.binding();
  if (!binding || !replica.admitted) return null;
  return (replica.link ??= new RelayLink(binding.workspaceId, relayAccess(binding.relayUrl, replica.credential)));
}

/** The cloud has answered: everything that is open may join its live document. */
export function admit(replica: ReplicaState): void {
  replica.link?.wake();
  if (replica.admitted) return;
  replica.admitted = true;
  attachAll(replica);
}

export function attachAll(replica: ReplicaState): void {
  for (const { path, shadow } of replica.engine.openDocuments()) attachIfReady(replica, path, shadow);
}

export function attachIfReady(replica: ReplicaState, path: string, shadow: YjsShadowDoc): void {
  const { registry, engine, attached, absentAtStart, historyDue } = replica;
  const page = registry.live(path);
  if (page?.kind !== 'markdown' || page.metadataRevision === 0 || keptOut(replica, path)) return;
  const { id, contentEpoch } = page;
  if (attached.has(id) || unsettled(page) || absentAtStart.has(id)) return;
  const link = relayLink(replica);
  // Nobody would hear of what is typed meanwhile.
  if (!link) return markUnsent(replica, id);
  const relay = link.attach(id, contentEpoch, shadow.yDoc);
  attached.set(id, { shadow, relay });
  relay.onSettled(() => settleOpen(replica, id));
  engine.adoptAwareness(path, relay.awareness);
  historyDue.add(id);
}

/** An open page owes nothing once the relay has its text, and its file too. */
export function settleOpen(replica: ReplicaState, id: ResourceId): void {
  if (replica.hasEnded) return;
  const open = replica.attached.get(id);
  const page = replica.registry.resource(id);
  if (!open || !page || page.deletedAt !== null || open.relay.readOnly()) return;
  if (!open.relay.settled()) {
    // While the relay is there it has the text in a moment, and nobody need hurry. A kill may still come before.
    if (!open.relay.connected()) markUnsent(replica, id);
    else if (!unsettled(page) && page.textWaiting !== 'send') replica.registry.textWaits(id, 'send');
    return;
  }
  const isInFile = replica.engine.pages.at.get(page.path)?.mirror.text === open.shadow.text();
  if (!isInFile || unsettled(page)) return;
  if (page.textWaiting !== null) replica.registry.textSettled(id);
  holdSoon(replica, id);
  replica.waiting.emit();
}

export function detach(replica: ReplicaState, shadow: YjsShadowDoc): void {
  for (const [id, open] of replica.attached) if (open.shadow === shadow) detachOne(replica, id);
}

export function detachOne(replica: ReplicaState, id: ResourceId): void {
  const open = replica.attached.get(id);
  if (!open) return;
  const isOwed = !open.relay.settled();
  replica.attached.delete(id);
  open.relay.detach();
  if (isOwed) markUnsent(replica, id);
}

export function detachAll(replica: ReplicaState): void {
  for (const close of Array.from(replica.canvasRooms.keys())) close();
  try {
    for (const id of Array.from(replica.attached.keys())) detachOne(replica, id);
  } finally {
    replica.link?.close();
    replica.link = null;
  }
}
