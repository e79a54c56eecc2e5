import { AsyncLocalStorage } from 'node:async_hooks';
import type { CloudCredential } from '@corvelane/protocol/model/cloud/cloud-requests';
import {
  type CloudActivityEntry,
  keptOutOfSync,
  SYNC_EVERYTHING,
  type SyncSelection,
} from '@corvelane/protocol/model/cloud/cloud-sync';
import type { TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import type { ResourceId, WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { Mutex } from '@corvelane/protocol/util/mutex';
import type { CloudWorkspaceClient } from '@corvelane/storage/cloud/workspace-client';
import type { YjsShadowDoc } from '../documents/shadow-doc.ts';
import type { Engine } from '../engine/engine.ts';
import type { RelayAttachment, RelayLink } from './pages/relay-link.ts';
import type { Binding } from './registry/binding.ts';
import type { ReplicaRegistry } from './registry/registry.ts';
import type { ResourceRecord } from './registry/resource-record.ts';
import { asRemoteChange, isRemoteChange } from './remote-changes.ts';

/** The longest that a page waits for its live document. */
const SYNC_TIMEOUT_MS = 5000;

export interface ReplicaOptions {
  engine: Engine;
  registry: ReplicaRegistry;
  client: CloudWorkspaceClient;
  credential: CloudCredential;
  syncTimeoutMs?: number | undefined;
}

/** Everything that keeps one folder in step with its cloud workspace. The files beside this one work on it. */
export interface ReplicaState {
  readonly engine: Engine;
  /** Fails once the replica has ended, so that whatever is still under way stops there. */
  readonly registry: ReplicaRegistry;
  readonly client: CloudWorkspaceClient;
  readonly credential: CloudCredential;
  readonly syncTimeoutMs: number;

  readonly activity: Emitter<CloudActivityEntry>;
  /** More or less may wait to be sent than before. */
  readonly waiting: Emitter<void>;
  readonly transferring: Emitter<boolean>;
  transfers: number;
  readonly registrations: Emitter<void>;
  readonly holds: Emitter<void>;
  readonly occurrences: Emitter<void>;

  /** One piece of work at a time. */
  readonly turns: Mutex;
  /** Set inside such work, which must not wait for another turn. */
  readonly working: AsyncLocalStorage<true>;
  hasEnded: boolean;
  /** A round under way stops before its next step, and the next one goes on from there. */
  isAskedToStop: boolean;

  selection: SyncSelection;
  /** The next round walks the whole folder. */
  walkDue: boolean;
  walkedAt: number;
  comparedWithFolder: boolean;
  /** Held resources whose file was not at its path at the start, until the folder has been compared. */
  readonly absentAtStart: Set<ResourceId>;
  /** The person says that the folder's files were deleted and not moved away. */
  isMeantToBeEmpty: boolean;
  /** Settles once the renames found at the start are recorded. */
  following: Promise<void>;
  /** Notes of files that were written again, to be awaited before somebody asks which file is whose. */
  readonly holding: Promise<unknown>[];
  /** Paths still to be looked at. */
  readonly noticed: Set<string>;
  /** Has a path looked at as soon as the work under way is over. */
  noticeLater: (path: string) => void;
  /** What the cloud changed before the folder was first compared. */
  readonly touched: Set<ResourceId>;
  /** The whole workspace was read, which does not tell what changed. */
  pulledWhole: boolean;

  /** The cloud has answered, so the person still has access: live documents may be joined. */
  admitted: boolean;
  link: RelayLink | null;
  /** By resource, whose id outlasts every rename. */
  readonly attached: Map<ResourceId, { shadow: YjsShadowDoc; relay: RelayAttachment }>;
  /** How to close each open canvas's room, and which canvas it is. */
  readonly canvasRooms: Map<() => void, ResourceId>;
  /** Pages and canvases whose history in the cloud the round fetches. */
  readonly historyDue: Set<ResourceId>;
  /** The workspace's installed templates, once they were read. */
  cloudTemplates: Readonly<Record<string, TemplateInstallRecord>> | null;
  /** The workspace was told where this folder keeps attachments. */
  hasOfferedFiles: boolean;
  /** Files that another application held open in this round. */
  readonly heldOpen: Set<ResourceId>;
}

export function newReplica({ engine, registry, client, credential, syncTimeoutMs }: ReplicaOptions): ReplicaState {
  const replica: ReplicaState = {
    engine,
    registry: untilEnded(registry, () => replica.hasEnded),
    client,
    credential,
    syncTimeoutMs: syncTimeoutMs ?? SYNC_TIMEOUT_MS,
    activity: new Emitter(),
    waiting: new Emitter(),
    transferring: new Emitter(),
    transfers: 0,
    registrations: new Emitter(),
    holds: new Emitter(),
    occurrences: new Emitter(),
    turns: new Mutex(),
    working: new AsyncLocalStorage(),
    hasEnded: false,
    isAskedToStop: false,
    selection: registry.binding()?.selection ?? SYNC_EVERYTHING,
    walkDue: true,
    walkedAt: 0,
    comparedWithFolder: false,
    absentAtStart: new Set(),
    isMeantToBeEmpty: false,
    following: Promise.resolve(),
    holding: [],
    noticed: new Set(),
    noticeLater: () => undefined,
    touched: new Set(),
    pulledWhole: false,
    admitted: false,
    link: null,
    attached: new Map(),
    canvasRooms: new Map(),
    historyDue: new Set(),
    cloudTemplates: null,
    hasOfferedFiles: false,
    heldOpen: new Set(),
  };
  return replica;
}

/** The folder follows something else by now, or nobody is signed in any more. */
export class ReplicaEnded extends Error {
  override readonly name = 'ReplicaEnded';
  constructor() {
    super('this folder is no longer followed by this work');
  }
}

export class RoundStopped extends Error {
  override readonly name = 'RoundStopped';
  constructor() {
    super('sync was paused');
  }
}

/** Called between steps that may be many. */
export function stopIfAsked({ isAskedToStop }: ReplicaState): void {
  if (isAskedToStop) throw new RoundStopped();
}

function untilEnded(registry: ReplicaRegistry, hasEnded: () => boolean): ReplicaRegistry {
  return new Proxy(registry, {
    get(target, name, receiver) {
      if (hasEnded()) throw new ReplicaEnded();
      return Reflect.get(target, name, receiver);
    },
  });
}

/** Runs work while no other work of the replica does. */
export const serially = <T>({ turns, working }: ReplicaState, work: () => Promise<T> | T): Promise<T> =>
  turns.run(() => working.run(true, work));

/** Carries out a change of the cloud through the engine. Every change that the replica makes on disk is made in here. */
export function applying<T>({ hasEnded }: ReplicaState, work: () => T): T {
  if (hasEnded) throw new ReplicaEnded();
  return asRemoteChange(work);
}

export function bindingOf({ registry }: ReplicaState): Binding {
  const binding = registry.binding();
  if (!binding) throw new Error('this folder is not bound to a cloud workspace');
  return binding;
}
export const workspaceId = (replica: ReplicaState): WorkspaceId => bindingOf(replica).workspaceId;

export function note(
  { activity }: ReplicaState,
  event: CloudActivityEntry['event'],
  path: string,
  detail?: string,
): void {
  activity.emit({ at: new Date().toISOString(), path, event, ...(detail !== undefined && { detail }) });
}

/** Whether this device neither sends nor takes what stands at the path. */
export const keptOut = ({ selection }: ReplicaState, path: string): boolean => keptOutOfSync(selection, path);

/** The cloud has named it, and it has not arrived here yet. */
export const neverHeld = ({ metadataRevision, local, kind }: ResourceRecord): boolean =>
  metadataRevision > 0 && local === null && kind !== 'folder';

/** Nothing of it is sent until it was compared with the cloud's. */
export const unsettled = ({ textWaiting }: ResourceRecord): boolean =>
  textWaiting === 'clash' || textWaiting === 'rejoin';

/** The cloud's resource of that name is still to arrive, so that whatever stands there is something else. */
export function neverArrived(replica: ReplicaState, path: string): boolean {
  if (isRemoteChange()) return false;
  const due = replica.registry.live(path);
  return due !== null && neverHeld(due) && !keptOut(replica, path);
}

/** A canvas and a page have text that others may change at the same time. */
export const hasText = ({ kind }: Pick<ResourceRecord, 'kind'>): boolean => kind === 'markdown' || kind === 'canvas';
