// The text of pages that nobody has open. It travels as the page's document, in which the changes of all devices merge.
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import { YjsShadowDoc } from '../../documents/shadow-doc.ts';
import { onPageDocument } from '../../engine/pages/doc-open.ts';
import { LARGEST_PAGE_BYTES } from '../../workspace/huge-pages.ts';
import { holdsText, identityNow } from '../held-files.ts';
import { clearMark } from '../names.ts';
import type { ResourceRecord } from '../registry/resource-record.ts';
import { applying, keptOut, note, type ReplicaState, unsettled } from '../state.ts';
import { markTooLarge, markUnsent, moving } from '../transfers.ts';
import { attachIfReady, relayLink, settleOpen } from './open-pages.ts';
import type { RelayAttachment } from './relay-link.ts';

/** Each waits for the relay most of the time. */
export const TEXTS_AT_ONCE = 16;

/** A page that the cloud knows and this folder keeps. */
export function pageToSync(replica: ReplicaState, id: ResourceId): ResourceRecord | null {
  const page = replica.registry.resource(id);
  const isKnown = page?.kind === 'markdown' && page.deletedAt === null && page.metadataRevision > 0;
  return isKnown && !keptOut(replica, page.path) ? page : null;
}

interface LocalPage {
  text: string;
  /** The page's document, brought to what the file says. */
  state: Uint8Array;
}

/** What a closed page says here; null when it has no file. */
async function localPage({ engine }: ReplicaState, path: string): Promise<LocalPage | null> {
  if (!(await engine.files.disk.exists(path))) return null;
  return onPageDocument(engine, path, (document) => ({ text: document.text(), state: document.encode() }));
}

/** Takes a state of the page's document that the cloud has stored. What changed here as well meets it at the relay. */
export async function takeStoredText(replica: ReplicaState, id: ResourceId, state: Uint8Array): Promise<void> {
  const { engine, registry, absentAtStart, touched, comparedWithFolder } = replica;
  const page = pageToSync(replica, id);
  if (!page || unsettled(page)) return;
  const { path, textWaiting } = page;
  const owe = (): void => {
    if (textWaiting === null) registry.textWaits(id, 'fetch');
  };
  const open = engine.pages.at.get(path);
  if (open) {
    // The relay brings it, if it has not yet. It is owed until it is in the file.
    const isInFile = open.mirror.text === open.shadow.text();
    if (isInFile && YjsShadowDoc.holds(open.shadow.encode(), state)) return;
    owe();
    attachIfReady(replica, path, open.shadow);
    return settleOpen(replica, id);
  }
  const isAbsent = absentAtStart.has(id);
  const saved = page.local && (await engine.savedDocument(path));
  // Nothing new, whatever became of the file since.
  if (saved && (isAbsent || textWaiting !== 'fetch') && YjsShadowDoc.holds(saved, state)) return;
  const here = isAbsent ? null : await localPage(replica, path);
  const isKnown = here !== null && YjsShadowDoc.holds(here.state, state);
  if (!isKnown && !comparedWithFolder) touched.add(id);
  if (isAbsent) return owe();
  if (!here) {
    if (!page.local) {
      await write(replica, page, state, null);
      return;
    }
    // Somebody removed it just now. What becomes of it is for the notice to say.
    owe();
    return replica.noticeLater(path);
  }
  // Told by the documents: a kill may have come before anybody noted that there is something to send.
  if (!YjsShadowDoc.holds(state, here.state)) return markUnsent(replica, id);
  if (isKnown) await settle(replica, page, here.text);
  else await write(replica, page, state, here.text);
}

/** Null for two documents that never were one: merged, they would hold the text of both. */
function mergedWith(mine: Uint8Array, theirs: Uint8Array): Uint8Array | null {
  const document = YjsShadowDoc.fromState(mine);
  try {
    if (!document.isRelatedTo(theirs)) return null;
    document.applyUpdate(theirs, 'relay');
    return document.encode();
  } finally {
    document.destroy();
  }
}

/** Writes a page as the cloud has it, in place of the text that was read. Otherwise it waits for the next round. */
async function write(
  replica: ReplicaState,
  page: ResourceRecord,
  state: Uint8Array,
  over: string | null,
): Promise<boolean> {
  const { engine, registry } = replica;
  const isThere = registry.live(page.path)?.id === page.id;
  // Before the first step: killed after the document was saved, the page would pass for one that has nothing to get.
  const isOwed = registry.resource(page.id)?.textWaiting === null;
  if (isOwed) registry.textWaits(page.id, 'fetch');
  if (!isThere || !(await applying(replica, () => engine.ingestCloudState(page.path, state, over)))) {
    const isTaken = over === null && !page.local && !engine.pages.at.has(page.path);
    if (isOwed && isTaken && registry.resource(page.id)?.textWaiting === 'fetch') registry.textWaits(page.id, 'clash');
    return false;
  }
  await settle(replica, page, YjsShadowDoc.textOf(state));
  replica.historyDue.add(page.id);
  note(replica, 'downloaded', page.path);
  return true;
}

async function settle(replica: ReplicaState, { id }: ResourceRecord, text: string): Promise<void> {
  await holdsText(replica, id, text);
  replica.waiting.emit();
}

interface CloudPage {
  relay: RelayAttachment;
  document: YjsShadowDoc;
  readOnly: boolean;
}

/** Reads a page's live document and works with it while it lasts. Null when the relay cannot be reached or refuses. */
async function withCloudPage<T>(
  replica: ReplicaState,
  { id, contentEpoch }: ResourceRecord,
  work: (page: CloudPage) => Promise<T>,
): Promise<T | null> {
  const link = relayLink(replica);
  if (!link) return null;
  const document = YjsShadowDoc.empty();
  const relay = link.attach(id, contentEpoch, document.yDoc);
  try {
    const settled = await moving(replica, () => relay.synced(replica.syncTimeoutMs));
    return settled ? await work({ relay, document, readOnly: relay.readOnly() }) : null;
  } finally {
    relay.detach();
    document.destroy();
  }
}

/** The cloud keeps the text that it has, and the person is told. It goes once it is smaller. */
export function isTooLarge(replica: ReplicaState, page: ResourceRecord): boolean {
  const size = identityNow(replica, page.path)?.size ?? 0;
  const isHuge = size > LARGEST_PAGE_BYTES;
  if (isHuge) markTooLarge(replica, page.path, size);
  else if (replica.registry.unsyncedFor(page.path) === 'too_large') clearMark(replica, page, 'too_large');
  return isHuge;
}

/** Brings together what a page says here and in the cloud. */
export async function exchange(
  replica: ReplicaState,
  id: ResourceId,
  direction: 'uploaded' | 'downloaded',
): Promise<void> {
  const { engine } = replica;
  const page = pageToSync(replica, id);
  if (!page || unsettled(page)) return;
  const { path } = page;
  const open = engine.pages.at.get(path);
  if (open) return attachIfReady(replica, path, open.shadow);
  if (isTooLarge(replica, page)) return;
  const here = await localPage(replica, path);
  if (!here && page.local) return replica.noticeLater(path);
  if (!here) return materialize(replica, page);
  const exchanged = await withCloudPage(replica, page, async ({ relay, document, readOnly }) => {
    if (document.text() === here.text) return takeEqual(replica, page, document.encode(), here.text);
    if (readOnly) return replaceByCloud(replica, page, document.encode(), here, 'read_only');
    const merged = mergedWith(document.encode(), here.state);
    if (!merged) return replaceByCloud(replica, page, document.encode(), here, 'same_page');
    document.applyUpdate(merged, 'exchange');
    if (!(await moving(replica, () => relay.synced(replica.syncTimeoutMs)))) return false;
    if (document.text() === here.text) {
      if (!(await takeEqual(replica, page, document.encode(), here.text))) return false;
    } else if (!(await write(replica, page, document.encode(), here.text))) return false;
    if (direction === 'uploaded') note(replica, 'uploaded', path);
    return true;
  });
  // Until it is known to have arrived, it is still to be sent.
  if (!exchanged && page.textWaiting !== 'fetch') markUnsent(replica, id);
}

/** The page reads the same here and there, so the cloud's document can take the place of this device's. */
async function takeEqual(
  replica: ReplicaState,
  page: ResourceRecord,
  state: Uint8Array,
  text: string,
): Promise<boolean> {
  if (!(await applying(replica, () => replica.engine.takeCloudDocument(page.path, state)))) return false;
  replica.historyDue.add(page.id);
  await settle(replica, page, text);
  return true;
}

/** Writes a page that the cloud names and this folder has no file of. */
async function materialize(replica: ReplicaState, page: ResourceRecord): Promise<void> {
  const written = await withCloudPage(replica, page, ({ document }) => write(replica, page, document.encode(), null));
  if (written === null) replica.registry.textWaits(page.id, 'fetch');
}

export async function materializeAll(replica: ReplicaState, ids: Iterable<ResourceId>): Promise<void> {
  await fewAtATime(ids, TEXTS_AT_ONCE, async (id) => {
    const page = pageToSync(replica, id);
    if (!page || unsettled(page) || page.local || replica.absentAtStart.has(id)) return;
    const open = replica.engine.pages.at.get(page.path);
    if (open) attachIfReady(replica, page.path, open.shadow);
    else if (!(await replica.engine.files.disk.exists(page.path))) await materialize(replica, page);
  });
}

type Why = 'read_only' | 'already_in_workspace' | 'same_page';

/** The page takes the cloud's text. What only this device has goes to the person first. */
async function replaceByCloud(
  replica: ReplicaState,
  page: ResourceRecord,
  state: Uint8Array,
  here: LocalPage,
  why: Why,
): Promise<boolean> {
  const { engine } = replica;
  const { id, path } = page;
  if (engine.pages.at.has(path)) return false;
  if (YjsShadowDoc.textOf(state) === here.text) return takeEqual(replica, page, state, here.text);
  // An older text of the cloud's own is nobody's work.
  if (!YjsShadowDoc.holds(state, here.state)) {
    const reason = why === 'read_only' ? why : 'already_in_workspace';
    await engine.recovery.put(path, here.text, { reason, resourceId: id });
    note(replica, 'recovered', path, reason);
  }
  if (why === 'already_in_workspace') engine.checkpoints.withdrawPending(path, 'madeHere');
  return write(replica, page, state, here.text);
}

/** A page that was here before the cloud's, or came back without its document. */
export async function followCloudText(replica: ReplicaState, page: ResourceRecord, why: Why): Promise<void> {
  const here = await localPage(replica, page.path);
  if (!here) {
    replica.registry.textSettled(page.id);
    return materialize(replica, page);
  }
  await withCloudPage(replica, page, ({ document }) => replaceByCloud(replica, page, document.encode(), here, why));
}

/** Whether this person may change nothing in the workspace. Any page or canvas can tell. */
export async function mayOnlyRead(replica: ReplicaState, path: string): Promise<boolean> {
  const { registry, attached, syncTimeoutMs } = replica;
  const canTell = ({ deletedAt, kind, metadataRevision, path: at }: ResourceRecord): boolean =>
    deletedAt === null && (kind === 'markdown' || kind === 'canvas') && metadataRevision > 0 && !keptOut(replica, at);
  const asked = registry.live(path);
  const told = asked && canTell(asked) ? asked : registry.resources().find(canTell);
  if (!told) return false;
  const open = attached.get(told.id)?.relay;
  if (open) return (await open.synced(syncTimeoutMs)) && open.readOnly();
  return (await withCloudPage(replica, told, async ({ readOnly }) => readOnly)) ?? false;
}
