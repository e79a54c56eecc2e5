// What the stand-in cloud holds, all of it in memory.
import type { CanvasFileElement } from '@corvelane/protocol/model/canvas/canvas';
import { PERSONAL_ROOT_FOLDER_NAMES, type WorkspaceKind } from '@corvelane/protocol/model/cloud/cloud-account';
import type { ChangeFeedItem } from '@corvelane/protocol/model/cloud/cloud-feed';
import { newResourceId, type ResourceKind, type WorkspaceRole } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { WorkspaceSettings } from '@corvelane/protocol/model/cloud/cloud-workspace-settings';
import type { PageVersion } from '@corvelane/protocol/model/pages/page-history';
import {
  ContentEpoch,
  type Actor,
  type CloudKeyProvider,
  type ResourceId,
  WorkspaceId,
} from '@corvelane/protocol/model/vocabulary';
import type { ProviderKeyMeta } from '@corvelane/protocol/model/cloud/cloud-runs';
import {
  EMPTY_PERSONAL_SETTINGS,
  type PersonalSettingsResponse,
} from '@corvelane/protocol/model/settings/personal-settings';
import type { DeviceHold } from '@corvelane/protocol/model/work/holds';
import type { Blob, Upload } from './blobs.ts';
import { Clock } from './clock.ts';
import type { Connection } from './connections.ts';
import type { ConnectorSignIn } from './connector-sign-ins.ts';
import type { CloudOccurrences, DeviceOccurrences } from './occurrences.ts';
import type { Approval } from './approvals.ts';
import type { Relay } from './relay.ts';
import type { RunStep } from './run-script.ts';
import type { CloudRun } from './runs.ts';
import type { Thread } from './threads.ts';

export interface Person {
  id: string;
  email: string;
  name: string;
  role: string;
}

/** What the account keeps for a person. */
export interface Kept {
  settings: PersonalSettingsResponse;
  readonly keys: Map<CloudKeyProvider, ProviderKeyMeta>;
  /** Connector sign-ins by the connector's id, those removed among them. */
  readonly connections: Map<string, Connection>;
  /** Conversations, those deleted among them. */
  readonly threads: Map<string, Thread>;
}

/** One device's or browser's sign-in. */
export interface Session {
  token: string;
  person: Person;
  deviceName?: string;
}

export interface Resource {
  readonly id: ResourceId;
  readonly kind: ResourceKind;
  parentId: ResourceId | null;
  name: string;
  metadataRevision: number;
  contentEpoch: ContentEpoch;
  /** What one delete took away has one `sequence`, and comes back together. */
  trashed: { at: string; by: Actor; sequence: number } | null;
  /** Of a file, oldest first. */
  versions: { blob: Blob; modifiedAt: string }[];
  /** Of a page: its live document as last stored, null before that. */
  state: Uint8Array | null;
  /** Of a page or canvas. */
  history: PageVersion[];
  elements: CanvasFileElement[];
  images: Map<string, { blob: Blob; created: number }>;
}

export interface Follower {
  signal(): void;
  hangUp(): void;
}

export interface Workspace {
  readonly id: WorkspaceId;
  readonly kind: WorkspaceKind;
  name: string;
  deleted: boolean;
  /** By the person's id. */
  readonly members: Map<string, WorkspaceRole>;
  readonly resources: Map<string, Resource>;
  sequence: number;
  readonly feed: ChangeFeedItem[];
  /** How much of the feed's beginning is forgotten. */
  forgotten: number;
  /** The devices that want to hear of each change. */
  readonly followers: Set<Follower>;
  settings: WorkspaceSettings;
  readonly approvals: Approval[];
  /** By the task's or agent's id. */
  readonly holds: Map<string, DeviceHold>;
  readonly occurrences: CloudOccurrences;
  readonly elsewhere: DeviceOccurrences;
  maxFileBytes: number;
  bytes: number;
}

/** How this cloud goes about things where a real one is free to. Tests change them at any time. */
export interface Habits {
  /** Items in one answer of the change feed. */
  feedPage: number;
  /** Versions in one page's history in one answer. */
  historyPage: number;
  /** Feed items carry a resource as it is when they are read, not as it was at the change. */
  entriesAsRead: boolean;
  /** Restoring a folder tells of the folder alone, not of each thing in it. */
  restoresAsOne: boolean;
  /** Whether devices are told that the feed has grown. */
  signals: boolean;
  /** Milliseconds for which the bucket's addresses serve. */
  addressesLast: number;
  /** Milliseconds until the cloud takes a schedule from a device that is not heard of. */
  leasesLast: number;
  /** Milliseconds for which an upload may be completed. */
  uploadsLast: number;
  /** Milliseconds for which the trash shows and restores what is in it. */
  trashLasts: number;
  /** Conversations in a form that only a newer version of the application reads. */
  readonly unreadable: Set<string>;
}

export interface Cloud {
  readonly clock: Clock;
  readonly habits: Habits;
  /** Where this cloud is reached, once it listens. */
  address: string;
  /** Missing until it has started. */
  relay?: Relay;
  readonly people: Person[];
  /** By the person's id. */
  readonly kept: Map<string, Kept>;
  /** By their token. */
  readonly sessions: Map<string, Session>;
  /** Sign-ins that a device has still to finish, by the code that it was given. */
  readonly signIns: Map<string, { person: Person; challenge: string; until: string }>;
  readonly connectorSignIns: Map<string, ConnectorSignIn>;
  readonly workspaces: Map<string, Workspace>;
  readonly uploads: Map<string, Upload>;
  readonly blobs: Map<string, Blob>;
  readonly runs: Map<string, CloudRun>;
  /** What the next runs do, one after the other. */
  readonly scripts: (readonly RunStep[])[];
  /** What was answered to each command, by its id. */
  readonly commands: Map<string, { request: string; answer: unknown }>;
}

export const newCloud = (): Cloud => ({
  clock: new Clock(),
  habits: {
    feedPage: 50,
    historyPage: 20,
    entriesAsRead: false,
    restoresAsOne: false,
    signals: true,
    addressesLast: 15 * 60_000,
    leasesLast: 15 * 60_000,
    uploadsLast: 24 * 60 * 60_000,
    trashLasts: 30 * 24 * 60 * 60_000,
    unreadable: new Set(),
  },
  address: '',
  people: [],
  kept: new Map(),
  sessions: new Map(),
  signIns: new Map(),
  connectorSignIns: new Map(),
  workspaces: new Map(),
  uploads: new Map(),
  blobs: new Map(),
  runs: new Map(),
  scripts: [],
  commands: new Map(),
});

export function keptFor(cloud: Cloud, { id }: Person): Kept {
  const there = cloud.kept.get(id);
  if (there) return there;
  const fresh: Kept = {
    settings: { revision: 0, settings: EMPTY_PERSONAL_SETTINGS },
    keys: new Map(),
    connections: new Map(),
    threads: new Map(),
  };
  cloud.kept.set(id, fresh);
  return fresh;
}

const ROOT_FOLDERS: Readonly<Record<WorkspaceKind, readonly string[]>> = {
  shared: ['Data', 'Team'],
  personal: PERSONAL_ROOT_FOLDER_NAMES,
};

export function newWorkspace(cloud: Cloud, name: string, owner: Person, kind: WorkspaceKind = 'shared'): Workspace {
  const workspace: Workspace = {
    id: WorkspaceId.parse(crypto.randomUUID()),
    kind,
    name,
    deleted: false,
    members: new Map([[owner.id, 'admin']]),
    resources: new Map(),
    sequence: 0,
    feed: [],
    forgotten: 0,
    followers: new Set(),
    settings: { schemaVersion: 1 },
    approvals: [],
    holds: new Map(),
    occurrences: new Map(),
    elsewhere: new Map(),
    maxFileBytes: 100 * 1024 * 1024,
    bytes: 1024 ** 3,
  };
  for (const folder of ROOT_FOLDERS[kind]) {
    const resource = newResource(newResourceId(), null, 'folder', folder);
    workspace.resources.set(resource.id, resource);
  }
  cloud.workspaces.set(workspace.id, workspace);
  return workspace;
}

export const newResource = (
  id: ResourceId,
  parentId: ResourceId | null,
  kind: ResourceKind,
  name: string,
): Resource => ({
  id,
  parentId,
  kind,
  name,
  metadataRevision: 1,
  contentEpoch: ContentEpoch.parse(1),
  trashed: null,
  versions: [],
  state: null,
  history: [],
  elements: [],
  images: new Map(),
});

/** Counts a change, and tells the feed's readers of it where it has an item. */
export function changed(workspace: Workspace, ...items: ChangeFeedItem[]): number {
  workspace.feed.push(...items);
  workspace.sequence += 1;
  if (items.length > 0) for (const follower of workspace.followers) follower.signal();
  return workspace.sequence;
}

export const actorOf = ({ id, name }: Person): Actor => ({ kind: 'user', id, displayName: name });
