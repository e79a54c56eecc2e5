import type { CanvasFile, FileSettings } from '@corvelane/protocol';
import type {
  AttentionChoice,
  AttentionItem,
  CloudActivityEntry,
  CloudSyncStatus,
  SyncSelection,
  UploadPreview,
} from '@corvelane/protocol/model/cloud/cloud-sync';
import type { TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import { type ResourceId, WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import type { CanvasRoom } from '../replica/canvases/canvas-rooms.ts';
import type { Binding } from '../replica/registry/binding.ts';
import type { ReplicaRegistry } from '../replica/registry/registry.ts';
import type { Replica } from '../replica/replica.ts';
import { candidateText, listAttention, settleAttention } from './attention.ts';
import * as bindings from './binding.ts';
import { sendFileSettings } from './file-settings.ts';
import { changeSession, follow, stopSyncing } from './follow.ts';
import { exchangeReadMarks, markRead } from './read-marks.ts';
import { run, syncSoon } from './rounds.ts';
import {
  binding,
  clientFor,
  connected,
  following,
  newSync,
  type RoundPart,
  signedIn,
  type SyncOptions,
  type SyncSession,
  type SyncState,
} from './state.ts';
import { announce, countAttention, recordActivity, statusOf } from './status.ts';

/** Keeps one folder in step with the cloud workspace that it is bound to, for as long as somebody is signed in. */
export class CloudSync {
  readonly #sync: SyncState;
  /** Settles once the folder is followed. It waits for no round. */
  readonly started: Promise<void>;

  constructor(options: SyncOptions) {
    const sync = newSync(options);
    this.#sync = sync;
    const begin = (): Promise<void> => sync.changes.run(() => follow(sync));
    const failed = (error: unknown): void => {
      if (!sync.hasStopped) console.error('the folder’s cloud workspace could not be followed', error);
    };
    sync.sessionRefused.on(() => void begin().catch(failed));
    this.started = countAttention(sync).then(begin);
    this.started.catch(failed);
  }

  /** The registrations, holds or occurrences of the workspace changed in the cloud. */
  get changed(): Pick<SyncState, 'registrations' | 'holds' | 'occurrences'> {
    return this.#sync;
  }
  /** A round has finished, after one that had not or as the first of all. */
  get reachable(): SyncState['reachable'] {
    return this.#sync.reachable;
  }
  /** A round has finished. */
  get answered(): SyncState['answered'] {
    return this.#sync.answered;
  }
  /** The folder is about to be disconnected. */
  get leaving(): SyncState['leaving'] {
    return this.#sync.leaving;
  }
  /** What the folder keeps about its cloud workspace. Closed when all ends. */
  get registry(): ReplicaRegistry {
    return this.#sync.registry;
  }
  get session(): SyncSession | null {
    return this.#sync.session;
  }

  binding(): Binding | null {
    return binding(this.#sync);
  }
  status(): CloudSyncStatus {
    return statusOf(this.#sync);
  }
  /** Newest last. */
  activity(): CloudActivityEntry[] {
    return [...this.#sync.log];
  }
  /** Something that others brought into step, for the person to read. */
  note(entry: CloudActivityEntry): void {
    recordActivity(this.#sync, entry);
  }

  /** Every round does this too, once the files are in step. Answers how to leave it out again. */
  alsoSync(part: RoundPart): () => void {
    const { parts } = this.#sync;
    parts.add(part);
    return () => void parts.delete(part);
  }
  syncNow(): Promise<CloudSyncStatus> {
    return run(this.#sync);
  }
  /** For whoever need not wait. */
  syncSoon(): void {
    syncSoon(this.#sync);
  }

  signIn(session: SyncSession | null): Promise<void> {
    return changeSession(this.#sync, session);
  }
  connect(workspaceId: string, name: string): Promise<CloudSyncStatus> {
    return bindings.connect(this.#sync, workspaceId, name);
  }
  disconnect(): Promise<CloudSyncStatus> {
    return bindings.disconnect(this.#sync);
  }
  pause(): Promise<CloudSyncStatus> {
    return bindings.pause(this.#sync);
  }
  resume(): Promise<CloudSyncStatus> {
    return bindings.resume(this.#sync);
  }
  select(selection: SyncSelection): Promise<CloudSyncStatus> {
    return bindings.select(this.#sync, selection);
  }
  named(name: string): CloudSyncStatus {
    return bindings.rename(this.#sync, name);
  }

  /** What connecting the folder to that workspace would send. Nothing is changed by asking. */
  async preview(workspaceId: string): Promise<UploadPreview> {
    const client = await clientFor(signedIn(this.#sync));
    const manifest = await client.manifest(WorkspaceId.parse(workspaceId));
    const { previewUpload } = await import('./preview.ts');
    return previewUpload(this.#sync.engine.files, manifest);
  }
  /** The folders that this device may leave out. */
  async folders(): Promise<string[]> {
    const { workspaceId } = connected(this.#sync);
    const client = await clientFor(signedIn(this.#sync));
    const { selectableFolders } = await import('./preview.ts');
    return selectableFolders(this.#sync.engine.files, await client.manifest(workspaceId));
  }

  attention(): Promise<AttentionItem[]> {
    return listAttention(this.#sync);
  }
  async attend(id: string, choice: AttentionChoice, name?: string): Promise<CloudSyncStatus> {
    const sync = this.#sync;
    if (await settleAttention(sync, id, choice, name)) return run(sync);
    await countAttention(sync);
    announce(sync);
    return statusOf(sync);
  }
  candidateText(id: string): Promise<string> {
    return candidateText(this.#sync, id);
  }

  resourceIdOf(path: string): ResourceId | null {
    return (this.binding() && this.registry.live(path)?.id) ?? null;
  }
  /** Not known while the cloud does not answer. */
  async mayOnlyRead(path: string): Promise<boolean> {
    const { followed, failure } = this.#sync;
    if (!followed || failure || this.binding()?.paused) return false;
    return followed.replica.mayOnlyRead(path);
  }
  pageRead(path: string, at: string): void {
    markRead(this.#sync, path, at);
  }
  readMarks(marks: Readonly<Record<string, string>>): ReturnType<typeof exchangeReadMarks> {
    return exchangeReadMarks(this.#sync, marks);
  }
  fileSettingsChanged(before: FileSettings, now: FileSettings): Promise<void> {
    return sendFileSettings(this.#sync, before, now);
  }

  /** Null while the cloud does not know the canvas, or nothing may reach it. */
  openCanvasRoom(path: string, receive: (text: string) => void): CanvasRoom | null {
    return this.#sync.followed?.replica.openCanvasRoom(path, receive) ?? null;
  }
  async saveCanvasImages(path: string, images: readonly CanvasFile[]): ReturnType<Replica['saveCanvasImages']> {
    return following(this.#sync).replica.saveCanvasImages(path, images);
  }
  async loadCanvasImages(path: string, fileIds: readonly string[]): ReturnType<Replica['loadCanvasImages']> {
    return following(this.#sync).replica.loadCanvasImages(path, fileIds);
  }
  /** A template was installed here, or its first run is over. */
  async templateChanged(record: TemplateInstallRecord): Promise<void> {
    await this.#sync.followed?.replica.pushTemplate(record);
  }

  /** What is under way stops at its next step. */
  async stop(): Promise<void> {
    const sync = this.#sync;
    if (sync.hasStopped) return;
    sync.hasStopped = true;
    stopSyncing(sync);
    if (sync.looking) clearTimeout(sync.looking);
    try {
      await sync.followed?.end();
    } finally {
      sync.registry.close();
    }
  }
}
