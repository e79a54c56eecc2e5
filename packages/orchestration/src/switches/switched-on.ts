/*
 * Keeps which tasks and routines are switched on here, why tasks went off, and the marks of
 * switches the server has yet to hear of. Questions are answered at once from the record in
 * memory. A change through an instance builds a whole new record from it, and #store puts that in
 * place, tells the listeners and then writes it to the file. switchAllOff works on the file alone,
 * so it has to run before open reads it.
 */
import { join } from 'node:path';
import { ownEntry, type Untold } from '@corvelane/protocol';
import { emptySwitchedOn, SwitchedOnFile } from '@corvelane/protocol/model/work/holds';
import { Emitter, versionedJsonStore, type VersionedStore } from '@corvelane/storage';

export type SubjectKind = 'task' | 'routine';

interface Switch {
  kind: SubjectKind;
  id: string;
  on: boolean;
  reason?: string | undefined;
  mark?: Untold;
}

const without = <T>(entries: Readonly<Record<string, T>>, id: string): Record<string, T> =>
  Object.fromEntries(Object.entries(entries).filter(([key]) => key !== id));

const fileIn = (desk: string): VersionedStore<SwitchedOnFile> =>
  versionedJsonStore({
    filePath: join(desk, 'switched-on.json'),
    schema: SwitchedOnFile,
    format: { key: 'formatVersion', version: 2 },
    fresh: emptySwitchedOn,
  });

/** Which tasks and routines this device runs. */
export class FileSwitchedOn {
  readonly #file: VersionedStore<SwitchedOnFile>;
  readonly #changes = new Emitter<void>();
  #held: SwitchedOnFile;

  /**
   * Reading the file takes a wait, so instances come from open, which has the record ready before
   * the first question.
   */
  private constructor(file: VersionedStore<SwitchedOnFile>, held: SwitchedOnFile) {
    this.#file = file;
    this.#held = held;
  }

  static async open(desk: string): Promise<FileSwitchedOn> {
    const file = fileIn(desk);
    return new FileSwitchedOn(file, await file.read());
  }

  /**
   * Switches off whatever is on, before anybody opens the file. Fails when that cannot be stored. What the server has still
   * to hear of a switch-off stays.
   */
  static switchAllOff(desk: string, reason: string): Promise<void> {
    return fileIn(desk).update((held) => {
      const marks = Object.entries(held.untold);
      // Only marks of switch-offs survive. With task a on, b marked on and c marked off, the file
      // ends with no task on, the reason under a, and the mark of c alone.
      const off = marks.filter(([, { switched }]) => switched === 'off');
      if (held.tasks.length === 0 && held.routines.length === 0 && off.length === marks.length) {
        return { result: undefined };
      }
      const offReasons = { ...held.offReasons, ...Object.fromEntries(held.tasks.map((id) => [id, reason])) };
      return { write: { ...emptySwitchedOn(), offReasons, untold: Object.fromEntries(off) }, result: undefined };
    });
  }

  /** Called within each change, before it is stored. */
  onChange = (listener: () => void): (() => void) => this.#changes.on(listener);

  routineOn = (agentId: string): boolean => this.#held.routines.includes(agentId);
  taskOn = (taskId: string): boolean => this.#held.tasks.includes(taskId);
  offReason = (taskId: string): string | undefined => ownEntry(this.#held.offReasons, taskId);
  /**
   * This is the held record itself, not a copy. Changes replace its lists and never alter them, so
   * a caller can loop over one while switching its entries off.
   */
  switchedOn = (): Pick<SwitchedOnFile, 'routines' | 'tasks'> => this.#held;
  untold = (id: string): Untold | undefined => ownEntry(this.#held.untold, id);
  untoldIds = (): string[] => Object.keys(this.#held.untold);

  setRoutine = (id: string, on: boolean): Promise<void> => this.#switch({ kind: 'routine', id, on });
  setTask = (id: string, on: boolean, reason?: string): Promise<void> => this.#switch({ kind: 'task', id, on, reason });

  // Switches that the server could not be told of carry their mark in the same write: a crash must not part them.
  switchOffUntold = (kind: SubjectKind, id: string, over: string | null, reason?: string): Promise<void> =>
    this.#switch({ kind, id, on: false, reason, mark: { switched: 'off', over } });
  switchOnUntold = (kind: SubjectKind, id: string, over: string | null, from?: Untold['from']): Promise<void> =>
    this.#switch({ kind, id, on: true, mark: { switched: 'on', over, ...(from && { from }) } });

  /** Drops tasks that can never run again, without a word to anybody. */
  async forgetTasks(isOver: (id: string) => boolean): Promise<void> {
    // Reasons are checked apart from tasks, because a task that is already off may still have one.
    // When neither has anything to drop, nothing is stored and no listener is called.
    const { tasks, offReasons } = this.#held;
    const kept = tasks.filter((id) => !isOver(id));
    const reasons = Object.entries(offReasons).filter(([id]) => !isOver(id));
    if (kept.length === tasks.length && reasons.length === Object.keys(offReasons).length) return;
    await this.#store({ ...this.#held, tasks: kept, offReasons: Object.fromEntries(reasons) });
  }

  /** The server knows. */
  async told(id: string): Promise<void> {
    if (this.untold(id)) await this.#store({ ...this.#held, untold: without(this.#held.untold, id) });
  }

  /**
   * A switch without a mark also clears an older mark for the same id. A task's reason goes
   * likewise, unless it is switched off with a new one.
   */
  #switch({ kind, id, on, reason, mark }: Switch): Promise<void> {
    const { routines, tasks, offReasons, untold } = this.#held;
    // Taking the id out first prevents duplicates: switching a on in [a, b] gives [b, a].
    const switched = (ids: readonly string[]): string[] => [...ids.filter((one) => one !== id), ...(on ? [id] : [])];
    const isTask = kind === 'task';
    return this.#store({
      formatVersion: 2,
      routines: isTask ? routines : switched(routines),
      tasks: isTask ? switched(tasks) : tasks,
      offReasons: isTask ? { ...without(offReasons, id), ...(!on && reason && { [id]: reason }) } : offReasons,
      untold: { ...without(untold, id), ...(mark && { [id]: mark }) },
    });
  }

  async #store(next: SwitchedOnFile): Promise<void> {
    // Set before the first wait, so listeners already see the new state, and a second change made
    // right away builds on this one.
    this.#held = next;
    this.#changes.emit();
    try {
      // The whole record is written, whatever the file held. A failed write is only logged: the
      // promise still resolves, and memory keeps the change until a restart reads the file again.
      await this.#file.update(() => ({ write: next, result: undefined }));
    } catch (error) {
      console.error('this machine could not store which scheduled work runs here', error);
    }
  }
}
