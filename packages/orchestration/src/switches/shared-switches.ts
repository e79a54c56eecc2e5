import type { RunsWhere } from '@corvelane/protocol';
import { Emitter } from '@corvelane/storage';
import { inBackground, Repeated } from '../background.ts';
import { type CheckRound, type HeldSwitches, ownSwitches, type Subject } from './held-switches.ts';
import { giveUp, settleSoon } from './holds/claiming.ts';
import { settleAll } from './holds/settling.ts';
import {
  byId,
  type HoldBinding,
  type HoldServices,
  type HoldState,
  isHeldElsewhere,
  isHeldHere,
  isOn,
  known,
  signedIn,
  write,
} from './holds/state.ts';
import { isAwaited, mayFire, switchOff, switchOffSoon, switchOn, takeOver } from './holds/switching.ts';
import type { SubjectKind } from './switched-on.ts';

/**
 * For a folder that may follow a cloud workspace. There each task and routine runs on one device, which the server's
 * records name; this device's own switches follow them, and decide where the server cannot be asked.
 */
export class SharedSwitches implements HeldSwitches {
  readonly #state: HoldState;
  readonly #own: HeldSwitches;
  /** All work that is due at one moment costs one question. */
  readonly #reads = new WeakMap<CheckRound, Promise<unknown>>();
  /** Which device runs what may have changed. */
  readonly changed: Emitter;
  readonly refused: HoldState['refused'];
  readonly overtaken: HoldState['overtaken'];

  constructor(services: HoldServices) {
    this.#own = ownSwitches(services.file);
    this.#state = {
      ...services,
      known: null,
      isNews: false,
      changed: new Emitter(),
      refused: new Emitter(),
      overtaken: new Emitter(),
      settling: new Repeated(() => this.#telling(() => settleAll(this.#state))),
      isWriting: false,
      sending: new Map(),
      answers: 0,
      answeredAt: new Map(),
      logged: new Set(),
    };
    ({ changed: this.changed, refused: this.refused, overtaken: this.overtaken } = this.#state);
    services.file.onChange(() => {
      if (!this.#state.isWriting && this.#state.binding()) settleSoon(this.#state);
    });
  }

  taskOn = (id: string): boolean => this.#own.taskOn(id);
  routineOn = (agentId: string): boolean => this.#own.routineOn(agentId);
  offReason = (taskId: string): string | undefined => this.#own.offReason(taskId);
  onChange = (listener: () => void): (() => void) => this.#own.onChange(listener);

  /** Some switch made here has yet to reach the server. */
  get hasUnsent(): boolean {
    return this.#state.file.untoldIds().length > 0;
  }

  /** What is switched on here cannot have run elsewhere before; the server hears of it with the change of the file. */
  setTask = (id: string, on: boolean, reason?: string): Promise<void> =>
    on
      ? this.#own.setTask(id, on)
      : this.#shared(
          (binding) => switchOffSoon(this.#state, binding, { kind: 'task', id }, reason),
          () => this.#own.setTask(id, on, reason),
        );
  setRoutine = (id: string, on: boolean): Promise<void> =>
    on
      ? this.#own.setRoutine(id, on)
      : this.#shared(
          (binding) => switchOffSoon(this.#state, binding, { kind: 'routine', id }),
          () => this.#own.setRoutine(id, on),
        );

  async forgetTasks(isOver: (id: string) => boolean): Promise<void> {
    for (const id of this.#state.file.switchedOn().tasks) if (isOver(id)) await this.setTask(id, false);
    await this.#own.forgetTasks(isOver);
  }

  mayFire = (subject: Subject, round: CheckRound): Promise<boolean> =>
    this.#shared(
      (binding) => mayFire(this.#state, binding, subject, this.#reads, round),
      () => this.#own.mayFire(subject, round),
    );
  isAwaited = ({ id }: Subject): boolean => isAwaited(this.#state, id) && this.#state.binding() !== null;

  runsWhere(id: string, kind: SubjectKind): RunsWhere | undefined {
    const state = this.#state;
    const binding = state.binding();
    if (!binding) return undefined;
    const mark = state.file.untold(id);
    if (isOn(state, { kind, id }))
      return { kind: 'this_device', ...(mark?.from && { takenFrom: mark.from.deviceName }) };
    const hold = known(state, binding).holds.get(id);
    if (!hold?.holder || !isHeldElsewhere(hold, binding)) return { kind: 'nowhere' };
    const { deviceName, personName, userId } = hold.holder;
    return {
      kind: 'other_device',
      deviceName,
      ...(userId !== binding.userId && { personName }),
      ...(mark?.switched === 'off' && { offUnsent: true }),
    };
  }

  switchOn = (subject: Subject) =>
    this.#shared(
      (binding) => switchOn(this.#state, binding, subject),
      () => this.#own.switchOn(subject),
    );
  takeOver = (subject: Subject) =>
    this.#shared(
      (binding) => takeOver(this.#state, binding, subject),
      () => this.#own.takeOver(subject),
    );
  switchOff = (subject: Subject, reason?: string) =>
    this.#shared(
      (binding) => switchOff(this.#state, binding, subject, reason),
      () => this.#own.switchOff(subject, reason),
    );

  /** Brings this device's switches and the server's records into agreement. */
  reconcile = (): Promise<void> => this.#state.settling.ask();

  /** The folder is about to leave the workspace. Its switches stay as they are, and other devices may take the work. */
  leave(binding: HoldBinding): void {
    const state = this.#state;
    const { holds } = known(state, binding);
    state.known = null;
    const told = write(state, async (file) => {
      for (const id of file.untoldIds()) await file.told(id);
    });
    inBackground(told, 'switches that the server was not told of could not be forgotten');
    if (!state.server()) return;
    const given = signedIn(state)
      .list(binding.workspaceId)
      .then(byId, () => holds)
      .then((last) => {
        for (const [id, hold] of last) if (isHeldHere(hold, binding)) giveUp(state, binding, id);
      });
    inBackground(given, 'the work of this device could not be given up');
  }

  #shared<T>(shared: (binding: HoldBinding) => Promise<T>, alone: () => Promise<T>): Promise<T> {
    const binding = this.#state.binding();
    return binding ? this.#telling(() => shared(binding)) : alone();
  }

  async #telling<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await work();
    } finally {
      if (this.#state.isNews) {
        this.#state.isNews = false;
        this.changed.emit();
      }
    }
  }
}
