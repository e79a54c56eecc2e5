import type { Actor, EngineEvent, PageWriter, PathLayout } from '@corvelane/protocol';
import type { PagePlace } from '@corvelane/protocol/ipc/doc-channel';
import { Emitter, keyedMutex, Mutex, type FileStore, type FolderStore, type KeyedMutex } from '@corvelane/storage';
import type { Awareness } from 'y-protocols/awareness';
import { FollowUps } from '../db/follow-ups.ts';
import type { FileMirror } from '../documents/file-mirror.ts';
import type { YjsShadowDoc } from '../documents/shadow-doc.ts';
import type { ShadowStore } from '../documents/shadow-store.ts';
import type { Checkpoints } from '../history/checkpoints.ts';
import type { MovePlans } from '../moves/journal.ts';
import type { SearchIndex } from '../search/full-text.ts';
import type { MeaningSearch, SemanticIndex } from '../search/semantic.ts';
import type { Recovery } from '../trash/recovery.ts';
import type { Trash } from '../trash/trash.ts';
import type { InstallSourceStore } from '../workspace/install-sources.ts';
import type { OpenedPages } from '../workspace/opened-pages.ts';
import type { WorkspaceMeta } from '../workspace/workspace.ts';
import type { FolderState } from './folder-there.ts';

export interface EngineOptions {
  /** The person: who types, and who is credited when nobody else is named. */
  userActor: Actor;
  /** This installation, carried in every stamp. */
  device?: string | undefined;
  embedder?: ConstructorParameters<typeof SemanticIndex>[1] | undefined;
  /** Search by meaning of another engine, used when this one has no embedder. */
  meaningSearch?: MeaningSearch | undefined;
  opened?: OpenedPages | undefined;
  /** The person's own folder, served at "user:". */
  personalRoot?: string | undefined;
  /** Whether artifacts may reach the local addresses that the workspace's settings approve for them. */
  localAddresses?: boolean | undefined;
  layout?: PathLayout | undefined;
  /** Quiet time after which live edits become one entry of the history. */
  checkpointIdleMs?: number | undefined;
  /** Quiet time after which a live document is written to its file. */
  renderDebounceMs?: number | undefined;
}

/** A change of the tree, in the order in which it happened, for the cloud to carry. */
export type StructuralOperation =
  | { kind: 'created'; path: string; folder: boolean }
  | { kind: 'restored'; path: string; originalPath: string; resourceId?: string; sameDocument?: true }
  | { kind: 'moved'; from: string; to: string }
  | { kind: 'deleted'; path: string };

/** A page open in an editor, shared by everybody who has it open. It outlives its file. */
export interface LiveDocument {
  /** Follows the page through renames and moves. */
  path: string;
  readonly shadow: YjsShadowDoc;
  mirror: FileMirror;
  /** What tells its file from every other; null while none is known. */
  file: string | null;
  /** The same of the folder that it was in: programs write files anew, and may then rename the folder. */
  folder: string | null;
  /** A write may make the file: the cloud names the page and it has none here yet, or its person wants it back. */
  makesFile: boolean;
  /** Nobody changed the file between its last write here and this opening. */
  wasAsSaved: boolean;
  /** What editors were last told. */
  place: PagePlace;
  /** What the page said when it was deleted in the application. */
  deleted: { text: string; trashId: string | null } | null;
  /** Who else is in the page; known once the cloud's relay has it. */
  awareness: Awareness | null;
  refCount: number;
  /** How many who were its last editor still have it written. */
  closings: number;
  unsubscribe: () => void;
  renderTimer: NodeJS.Timeout | null;
  /** When the oldest change that is not on disk was made. */
  unwrittenSince: number | null;
  /** What the timer does. It reports its own failures. */
  readonly write: () => void;
  isOver: boolean;
}

/** The pages that editors hold. */
interface OpenPages {
  readonly at: Map<string, LiveDocument>;
  /** Those without a file, by the name that they last had, which others may take meanwhile. */
  readonly adrift: Map<string, LiveDocument>;
  readonly all: Set<LiveDocument>;
  readonly byHandle: Map<string, LiveDocument>;
  lastHandle: number;
  /** Openings of one page take turns. */
  readonly opening: KeyedMutex;
  /** Where pages went that the application moved, for whoever still asks for the old name. */
  readonly movedTo: Map<string, string>;
}

/** Marks by which the engine knows its own changes when the watcher reports them. */
interface OwnChanges {
  readonly texts: Map<string, string>;
  readonly files: Set<string>;
  readonly deletes: Set<string>;
  readonly renames: Set<string>;
  readonly lastWriters: Map<string, { actor: Actor; hash: string }>;
}

/** Kept for a file that left its path outside the application, until whoever follows the folder has looked for it. */
interface LeftBehind {
  document: Uint8Array | null;
  /** The newest history row when it went. */
  upTo: number;
}

/** Everything that one open folder's engine holds. The functions beside this file work on it, one concern a file. */
export interface EngineState {
  readonly root: string;
  readonly meta: WorkspaceMeta;
  userActor: Actor;
  readonly device: string | undefined;
  readonly personalRoot: string | null;
  readonly localAddresses: boolean;
  readonly renderDebounceMs: number;

  readonly files: FileStore;
  readonly pluginPackages: FolderStore;
  readonly pluginData: FolderStore;
  readonly themes: FolderStore;
  readonly installs: InstallSourceStore;
  readonly index: SearchIndex;
  readonly semantic: SemanticIndex | null;
  readonly meaning: MeaningSearch | null;
  readonly checkpoints: Checkpoints;
  /** What both are told of work that is done already. */
  readonly indexUpdates: FollowUps;
  readonly historyUpdates: FollowUps;
  readonly shadows: ShadowStore;
  readonly trash: Trash;
  readonly recovery: Recovery;
  readonly movePlans: MovePlans;
  readonly opened: OpenedPages;
  readonly historySetAside: string | null;

  readonly events: Emitter<EngineEvent>;
  readonly operations: Emitter<StructuralOperation>;
  /** Pages that come into memory and leave it. */
  readonly documents: Emitter<{ kind: 'opened' | 'closed'; path: string; shadow: YjsShadowDoc }>;
  /** What now stands in an open page's file. Named by its document, so that a rename cannot misroute it. */
  readonly docOnDisk: Emitter<{ path: string; shadow: YjsShadowDoc; text: string }>;
  /** An open page is in its file again, or is not, and why. */
  readonly docPlace: Emitter<LiveDocument>;

  readonly pages: OpenPages;
  readonly own: OwnChanges;
  /** Whether the folder is where it was when it was opened. */
  readonly folder: FolderState;

  readonly pathLocks: Map<string, Mutex>;
  /** One move at a time. Taken before any path lock, never while one is held. */
  readonly moveQueue: Mutex;
  /** Applying proposals, by page. */
  readonly checkpointApplies: KeyedMutex;
  /** Folders whose delete is under way, each followed by "/". */
  readonly foldersGoing: Set<string>;

  /** Names that the followed cloud workspace holds with no file here yet. */
  namesHeld: ((path: string) => boolean) | null;
  /** Looks for a file that left its path under another name. */
  outsideMoves: ((path: string) => Promise<void>) | null;
  readonly left: Map<string, LeftBehind>;
  readonly resumedFailures: { path: string; code: string }[];

  semanticBackfill: Promise<unknown> | null;
  semanticBackfillStarted: boolean;
  semanticAbort: AbortController | null;
  /** Pages whose meaning is looked at again once the other program is done. */
  readonly changedOutside: { readonly pages: Set<string>; timer?: NodeJS.Timeout };
}

type Held =
  | 'pages'
  | 'own'
  | 'folder'
  | 'pathLocks'
  | 'moveQueue'
  | 'checkpointApplies'
  | 'foldersGoing'
  | 'namesHeld'
  | 'outsideMoves'
  | 'left'
  | 'resumedFailures'
  | 'semanticBackfill'
  | 'semanticBackfillStarted'
  | 'semanticAbort'
  | 'changedOutside'
  | 'indexUpdates'
  | 'historyUpdates'
  | 'events'
  | 'operations'
  | 'documents'
  | 'docOnDisk'
  | 'docPlace';

/** What an engine holds besides its stores, as it is at the start. */
export const freshState = (): Pick<EngineState, Held> => ({
  pages: {
    at: new Map(),
    adrift: new Map(),
    all: new Set(),
    byHandle: new Map(),
    lastHandle: 0,
    opening: keyedMutex(),
    movedTo: new Map(),
  },
  own: { texts: new Map(), files: new Set(), deletes: new Set(), renames: new Set(), lastWriters: new Map() },
  folder: { isThere: true, isEmptied: false, letGo: () => undefined },
  pathLocks: new Map(),
  moveQueue: new Mutex(),
  checkpointApplies: keyedMutex(),
  foldersGoing: new Set(),
  namesHeld: null,
  outsideMoves: null,
  left: new Map(),
  resumedFailures: [],
  semanticBackfill: null,
  semanticBackfillStarted: false,
  semanticAbort: null,
  changedOutside: { pages: new Set() },
  indexUpdates: new FollowUps(),
  historyUpdates: new FollowUps(),
  events: new Emitter(),
  operations: new Emitter(),
  documents: new Emitter(),
  docOnDisk: new Emitter(),
  docPlace: new Emitter(),
});

/** Who is behind a change of a page's document, when, and from which installation. */
export function stamp(engine: EngineState, actor = engine.userActor, at = new Date().toISOString()): PageWriter {
  return engine.device === undefined ? { actor, at } : { actor, device: engine.device, at };
}
