import { AgentId } from '@corvelane/protocol/model/agents/agent-ids';
import { SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import type { DeviceHold, Untold } from '@corvelane/protocol/model/work/holds';
import type { Emitter } from '@corvelane/storage';
import type { Repeated } from '../../background.ts';
import type { Subject } from '../held-switches.ts';
import type { FileSwitchedOn } from '../switched-on.ts';
import type { HoldServer } from './hold-server.ts';

/** The cloud workspace that the folder follows, and this device's copy of it. */
export interface HoldBinding {
  readonly workspaceId: WorkspaceId;
  readonly replicaId: string;
  readonly userId: string;
}

/** The server's records as this device last had them, by the id of the task or of the routine's agent. */
export type Holds = ReadonlyMap<string, DeviceHold>;

interface Known {
  readonly key: string;
  readonly holds: Holds;
  /** Read from the server, and not only found on the disk. */
  readonly isFresh: boolean;
}

export interface HoldServices {
  readonly file: FileSwitchedOn;
  readonly binding: () => HoldBinding | null;
  /** Null while nobody is signed in. */
  readonly server: () => HoldServer | null;
  readonly deviceName: () => string;
  /** Where the records outlive the application, for when it starts without a server. */
  readonly stored: {
    readonly read: () => readonly DeviceHold[];
    readonly write: (holds: readonly DeviceHold[]) => void;
  };
  /** This device runs from now on what another has run. */
  readonly tookOver: (subject: Subject) => Promise<void>;
}

/** Who runs what, in a folder that several devices share. The functions beside this file work on it. */
export interface HoldState extends HoldServices {
  known: Known | null;
  /** Something changed since those who listen were last told. */
  isNews: boolean;
  readonly changed: Emitter;
  /** The server refused for good what nobody waits for. */
  readonly refused: Emitter<{ subject: Subject; code: string }>;
  /** A switch made here without the server came after another one. */
  readonly overtaken: Emitter<Subject>;
  readonly settling: Repeated<void>;
  /** This device's own writes to the file, which nobody needs to settle. */
  isWriting: boolean;
  /** How many changes of a record are on their way. */
  readonly sending: Map<string, number>;
  /** Counts the server's answers to changes, and says at which count a record came. */
  answers: number;
  readonly answeredAt: Map<string, number>;
  /** Records whose trouble is in the log already. */
  readonly logged: Set<string>;
}

export const subjectOf = (id: string): Subject => ({ kind: AgentId.safeParse(id).success ? 'routine' : 'task', id });

export const isOn = ({ file }: Pick<HoldState, 'file'>, { kind, id }: Subject): boolean =>
  kind === 'task' ? file.taskOn(id) : file.routineOn(id);

const keyOf = ({ workspaceId, replicaId }: HoldBinding): string => `${workspaceId} ${replicaId}`;

/** While a request was out, the folder may have left the workspace. */
export function follows(state: HoldState, binding: HoldBinding): boolean {
  const now = state.binding();
  return now !== null && keyOf(now) === keyOf(binding);
}

export function known(state: HoldState, binding: HoldBinding): Known {
  const key = keyOf(binding);
  if (state.known?.key !== key) state.known = { key, holds: byId(state.stored.read()), isFresh: false };
  return state.known;
}

export const byId = (holds: readonly DeviceHold[]): Map<string, DeviceHold> =>
  new Map(holds.map((hold) => [hold.subjectId, hold]));

export function signedIn({ server }: HoldState): HoldServer {
  const there = server();
  if (!there) throw new SessionRefused();
  return there;
}

export const isHeldHere = (hold: DeviceHold | undefined, { replicaId }: HoldBinding): boolean =>
  hold?.holder?.replicaId === replicaId;
export const isHeldElsewhere = (hold: DeviceHold | undefined, binding: HoldBinding): boolean =>
  Boolean(hold?.holder) && !isHeldHere(hold, binding);

/** Whether the device may put itself in: where nobody ever ran it, or where nothing changed since the person said so. */
export const isClaimable = (hold: DeviceHold | undefined, mark: Untold | undefined): boolean =>
  mark?.switched === 'on' ? (hold?.changedAt ?? null) === mark.over : hold === undefined;

/** Switches in the file what the server has settled, or what it is to be told by the mark. */
export async function write(state: HoldState, change: (file: FileSwitchedOn) => Promise<void>): Promise<void> {
  const before = state.file.switchedOn();
  state.isWriting = true;
  let written: Promise<void>;
  try {
    // The file tells of a change before it is stored.
    written = change(state.file);
  } finally {
    state.isWriting = false;
  }
  if (state.file.switchedOn() !== before) state.isNews = true;
  await written;
}

export const switchHere = (state: HoldState, { kind, id }: Subject, on: boolean, reason?: string): Promise<void> =>
  write(state, (file) => (kind === 'task' ? file.setTask(id, on, reason) : file.setRoutine(id, on)));
