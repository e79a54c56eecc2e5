import type { HoldOutcome, RunsWhere } from '@corvelane/protocol';
import type { Clock } from '../clock.ts';
import type { FileSwitchedOn, SubjectKind } from './switched-on.ts';

/** Something that runs by itself: a task by its id, or a routine by its agent's. */
export interface Subject {
  readonly kind: SubjectKind;
  readonly id: string;
}

/** How long after its time work may still start by itself; also how long the server has to say whether it may. */
export const ON_TIME_MS = 60_000;

/** One look of the scheduler at what is due. Whoever answers for several devices asks the server once for all of it. */
export class CheckRound {
  readonly #clock: Clock;
  #timeUp: Promise<void> | null = null;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Settles when an answer would come too late. */
  timeUp(): Promise<void> {
    this.#timeUp ??= new Promise((resolve) => void this.#clock.later(ON_TIME_MS, resolve));
    return this.#timeUp;
  }
}

/**
 * Which work runs on this device. Where devices share a workspace, the server's word on who holds a task or a routine
 * stands behind it.
 */
export interface HeldSwitches {
  taskOn(id: string): boolean;
  routineOn(agentId: string): boolean;
  offReason(taskId: string): string | undefined;
  onChange(listener: () => void): () => void;
  /** For work made or ended on this device; nobody waits for the server. */
  setTask(id: string, on: boolean, reason?: string): Promise<void>;
  setRoutine(agentId: string, on: boolean): Promise<void>;
  /** Drops tasks that are finished or have no page any more. One whose page has yet to arrive here is none of them. */
  forgetTasks(isOver: (id: string) => boolean): Promise<void>;
  /** Whether work may start by itself here and now. */
  mayFire(subject: Subject, round: CheckRound): Promise<boolean>;
  /** Taken from another device without the server: it runs by itself only once the server has heard. */
  isAwaited(subject: Subject): boolean;
  /** Nothing where no server has a say. */
  runsWhere(id: string, kind: SubjectKind): RunsWhere | undefined;
  switchOn(subject: Subject): Promise<HoldOutcome>;
  takeOver(subject: Subject): Promise<HoldOutcome>;
  switchOff(subject: Subject, reason?: string): Promise<HoldOutcome>;
}

/** For a folder that no other device shares: its own switches decide. */
export function ownSwitches(file: FileSwitchedOn): HeldSwitches {
  const { taskOn, routineOn, offReason, onChange, setTask, setRoutine } = file;
  const set = async ({ kind, id }: Subject, on: boolean, reason?: string): Promise<HoldOutcome> => {
    await (kind === 'task' ? setTask(id, on, reason) : setRoutine(id, on));
    return {};
  };
  return {
    taskOn,
    routineOn,
    offReason,
    onChange,
    setTask,
    setRoutine,
    forgetTasks: (isOver) => file.forgetTasks(isOver),
    mayFire: async ({ kind, id }) => (kind === 'task' ? taskOn(id) : routineOn(id)),
    isAwaited: () => false,
    runsWhere: () => undefined,
    switchOn: (subject) => set(subject, true),
    takeOver: (subject) => set(subject, true),
    switchOff: (subject, reason) => set(subject, false, reason),
  };
}
