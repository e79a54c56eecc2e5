// Two devices share tasks, by a server that they sometimes cannot reach. Each time is to be kept once.
import { CloudRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import type { DeviceHold } from '@corvelane/protocol/model/work/holds';
import type { HoldServer } from '../switches/holds/hold-server.ts';
import { SharedSwitches } from '../switches/shared-switches.ts';
import { renderTaskPage } from '../tasks/task-pages.ts';
import { MINUTE, Office } from './office.ts';
import { randomOf } from './random.ts';
import { SetClock } from './set-clock.ts';

const workspaceId = WorkspaceId.parse('7b1f6a52-1c5e-4d0a-9a44-1d2b8f0c3e09');
/**
 * Has to match the schedule that play writes into the pages, and go into LASTS without a
 * remainder: judge makes 70 / 10 = 7 due times of the two.
 */
const EVERY = 10 * MINUTE;
const LASTS = 70 * MINUTE;
/** How far the start is behind the full ten minutes at which tasks are due. */
const START_LATE = 5000;

/** What the person does to one of the tasks on one of the devices, or what happens to its connection. */
interface Deed {
  at: number;
  device: number;
  task: number;
  what: 'on' | 'off' | 'take' | 'cut' | 'back';
}

interface Shared {
  id: string;
  /** Set for one moment, and otherwise every ten minutes. */
  once?: number;
}

const unreachable = (): Error => new TypeError('fetch failed', { cause: 'the cable' });

/** Keeps the records, and takes its time. */
class Server {
  readonly holds = new Map<string, DeviceHold>();
  readonly #clock: SetClock;
  readonly #random: () => number;
  #changes = 0;
  /** Tells everybody who listens that a record changed. */
  changed: () => void = () => undefined;

  constructor(clock: SetClock, random: () => number) {
    this.#clock = clock;
    this.#random = random;
  }

  /** The way there and back takes up to a second, and either may be cut. */
  to(isReached: () => boolean): HoldServer {
    // One way takes up to 500 ms on the set clock. The connection is looked at on arrival, so a
    // cut during the trip loses whatever was under way.
    const travel = async (): Promise<void> => {
      await new Promise<void>((resolve) => void this.#clock.later(Math.ceil(this.#random() * 500), resolve));
      if (!isReached()) throw unreachable();
    };
    // The answer is worked out between the two trips. If the way back is cut, the record has
    // changed already although the caller gets an error, so a failed set does not mean that
    // nothing happened.
    const ask = async <T>(answer: () => T): Promise<T> => {
      await travel();
      const answered = answer();
      await travel();
      return answered;
    };
    return {
      list: () => ask(() => [...this.holds.values()]),
      set: (_workspace, subjectId, { holder, expected }) =>
        ask(() => {
          const there = this.holds.get(subjectId);
          // Whoever writes names the holder it believes in. If Lap expects Desk and Desk still
          // holds the task, the write fits; if Desk has let go meanwhile, the holder is null and
          // the write is refused. Without an expected holder there must be no record yet.
          const fits = expected ? there && (there.holder?.replicaId ?? null) === expected.replicaId : !there;
          if (!fits) throw new CloudRefused(409, { code: 'hold_changed', message: '' }, null);
          const by = holder && { ...holder, userId: 'ada', personName: 'Ada' };
          // Counts the changes instead of reading the clock: the third one is stamped 3000 ms
          // after the epoch. Two changes in the same moment still have an order that way.
          const hold = { subjectId, holder: by, changedAt: new Date(++this.#changes * 1000).toISOString() };
          this.holds.set(subjectId, hold);
          // The callback is looked up when the timer fires, so one that play sets after the write
          // is called too. The news may come before the writer has its own answer.
          this.#clock.later(Math.ceil(this.#random() * 1500), () => this.changed());
          return hold;
        }),
      release: () => ask(() => undefined),
    };
  }
}

class Device {
  readonly name: string;
  office!: Office;
  switches!: SharedSwitches;
  isReached = true;
  #stored: readonly DeviceHold[] = [];

  constructor(name: string) {
    this.name = name;
  }

  async open(clock: SetClock, server: HoldServer, other: () => Device): Promise<void> {
    this.office = await Office.open({
      clock,
      agents: ['scout'],
      sharing: (file, tookOver) => {
        this.switches = new SharedSwitches({
          file,
          binding: () => ({ workspaceId, replicaId: this.name, userId: 'ada' }),
          server: () => server,
          deviceName: () => this.name,
          stored: { read: () => this.#stored, write: (holds) => void (this.#stored = holds) },
          tookOver,
        });
        return {
          switches: this.switches,
          // Reads the other device's occurrences directly, past the server, but not while either
          // device is cut off. Undefined therefore means either that nobody could be asked or that
          // nothing was found there since the due time.
          startedElsewhere: async (taskId, due) => {
            if (!this.isReached || !other().isReached) return undefined;
            const all = await other().office.occurrences(taskId);
            return all.find(({ startedAt }) => startedAt >= due)?.startedAt;
          },
        };
      },
    });
  }
}

function deedsOf(random: () => number, tasks: number): Deed[] {
  const deeds: Deed[] = [];
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  // About half of the runs have no cut at all, so no fault in them can be excused by wasCut.
  const isCalm = random() < 0.5;
  for (let count = 8 + Math.floor(random() * 32); count > 0; count--) {
    const device = random() < 0.35 ? 0 : 1;
    const what = pick(
      isCalm ? (['on', 'off', 'take', 'take'] as const) : (['on', 'off', 'take', 'cut', 'back'] as const),
    );
    // Around the times at which tasks are due most can go wrong.
    const near = random() < 0.6;
    const moment = Math.floor(random() * (LASTS - 25 * MINUTE));
    const aside = Math.floor((random() - 0.5) * pick([3000, 3000, 60_000]));
    // A moment of 17 minutes rounds to 20, and less the 5 s of the late start that is 1195 s, when
    // the clock shows 08:20:00. The shift then moves it by up to 1.5 s to either side, or in one
    // of three cases by up to 30 s.
    const at = near ? Math.round(moment / EVERY) * EVERY - START_LATE + aside : moment;
    const task = (): number => Math.floor(random() * tasks);
    deeds.push({ at: Math.max(at, MINUTE), device, task: task(), what });
    if (what !== 'cut') continue;
    // Whoever is cut off may want what the other device runs.
    const later = (minutes: number): number => at + Math.ceil(random() * minutes * MINUTE);
    deeds.push(
      { at: later(3), device, task: task(), what: 'take' },
      { at: later(25), device, task: task(), what: 'back' },
    );
  }
  return deeds.toSorted((a, b) => a.at - b.at);
}

/** Lives through an hour of two devices, and answers what went wrong, each kind once. */
export async function share(seed: number, say: (line: string) => void = () => undefined): Promise<string[]> {
  // Deeds and travel times draw from the same row of numbers. One more draw anywhere shifts those
  // that follow, and a known seed then plays out differently.
  const random = randomOf(seed);
  const clock = new SetClock('2026-03-02T08:00:05Z');
  const server = new Server(clock, random);
  const devices = [new Device('Desk'), new Device('Lap')] as const;
  const start = clock.now();
  const now = (): string => `${((clock.now() - start) / 1000).toFixed(1)} s`;
  try {
    for (const device of devices) {
      const other = (): Device => devices.find((one) => one !== device)!;
      await device.open(
        clock,
        server.to(() => device.isReached),
        other,
      );
    }
    // The first eight tasks recur. The last four are due once: n = 8 gives (8 - 6) * 10 minutes
    // less 5 s after the start, which is 08:20:00, and n = 11 gives 08:50:00.
    const tasks: Shared[] = Array.from({ length: 12 }, (_, n) => ({
      id: `tsk_shared${n}`,
      ...(n > 7 && { once: start + (n - 6) * EVERY - START_LATE }),
    }));
    // Has to be awaited here, or the finally block would close the offices while play is still at
    // work.
    return await play();

    async function play(): Promise<string[]> {
      for (const [n, device] of devices.entries()) {
        const { place, shift } = device.office;
        for (const { id, once } of tasks) {
          const when = once ? { at: new Date(once).toISOString() } : { schedule: '*/10 * * * *' };
          const page = renderTaskPage({ id, agent: 'agt_scout', prompt: `Do ${id}.`, ...when });
          await place.engine.pageWrite(`team:Tasks/${id}.md`, page, place.engine.userActor);
        }
        shift.scheduler.pagesChanged();
        if (n === 0) for (const { id } of tasks) await device.switches.setTask(id, true);
      }
      /** When a time was first shown as missed. */
      const missed = new Map<string, number>();
      const early = new Set<string>();
      for (const { office, switches, name } of devices) {
        const seen = new Set<string>();
        office.place.engine.events.on((event) => {
          if (event.type !== 'occurrence.updated' || seen.has(event.occurrenceId)) return;
          seen.add(event.occurrenceId);
          void office.shift.occurrences.read(event.occurrenceId).then((occurrence) => {
            const where = occurrence && switches.runsWhere(occurrence.taskId, 'task');
            if (where?.kind === 'this_device' && where.takenFrom)
              early.add(`${occurrence?.taskId} on ${name} at ${now()}`);
          });
        });
      }
      // The clock gets this with each pass. A task shows a single missed time, so a look at the
      // end alone could lose earlier ones. The first sighting is kept with its moment, which judge
      // compares with the cuts.
      const idle = async (): Promise<void> => {
        await Promise.all(devices.map(({ office }) => office.idle()));
        for (const { office, name } of devices) {
          for (const { id } of tasks) {
            const due = office.shift.jobs.missedAt(`team:Tasks/${id}.md`);
            if (due !== null && !missed.has(`${id} ${due}`)) say(`${now()} ${name} missed ${id} of ${due}`);
            if (due !== null && !missed.has(`${id} ${due}`)) missed.set(`${id} ${due}`, clock.now());
          }
        }
      };
      const settle = (): void => {
        // Not awaited, because the server's travel time runs on the clock, which goes on with the
        // next pass. Awaiting it here could wait for ever.
        for (const { switches, isReached } of devices) if (isReached) void switches.reconcile();
      };
      const pass = async (until: number): Promise<void> => clock.pass(Math.max(0, start + until - clock.now()), idle);

      // Stretches in which at least one device was cut off, in milliseconds after the start. With
      // Desk cut at minute 10, Lap at 12, Desk back at 15 and Lap at 20 there is one stretch, 10
      // to 20: the first cut is kept until both are reached.
      const cuts: [number, number][] = [];
      let cutAt: number | null = null;
      const touched = new Map<string, Deed['what'][]>();
      server.changed = settle;
      settle();
      for (const { at, device: n, task, what } of deedsOf(random, tasks.length)) {
        await pass(at);
        const device = devices[n]!;
        const subject = { kind: 'task', id: tasks[task]!.id } as const;
        say(`${now()} ${device.name} ${what}${what === 'cut' || what === 'back' ? '' : ` ${subject.id}`}`);
        if (what === 'cut') {
          device.isReached = false;
          cutAt ??= at;
        } else if (what === 'back') {
          device.isReached = true;
          if (cutAt !== null && devices.every(({ isReached }) => isReached)) {
            cuts.push([cutAt, at]);
            cutAt = null;
          }
        } else {
          // Noted before the outcome is known, so an attempt to switch off that fails still
          // excuses the task in judge.
          touched.set(subject.id, [...(touched.get(subject.id) ?? []), what]);
          const { switches } = device;
          // The chosen function is called with this small table as its receiver, not with the
          // switches, so none of the three may depend on how it is called.
          const doing = { on: switches.switchOn, off: switches.switchOff, take: switches.takeOver }[what](subject);
          void doing.catch((error: unknown) => say(`${now()} ${device.name} ${String(error)}`));
        }
        if (what === 'back') clock.later(2000, settle);
      }
      if (cutAt !== null) cuts.push([cutAt, clock.now() - start]);
      for (const device of devices) device.isReached = true;
      settle();
      await pass(LASTS - 15 * MINUTE);
      settle();
      await pass(LASTS);
      const faults = await judge(tasks, cuts, touched, missed);
      for (const about of early) faults.push(`seed ${seed}: work began before the server heard whose it is: ${about}`);
      return faults;
    }

    async function judge(
      all: readonly Shared[],
      cuts: readonly [number, number][],
      touched: ReadonlyMap<string, readonly string[]>,
      missed: ReadonlyMap<string, number>,
    ): Promise<string[]> {
      // A later case replaces an earlier one of the same kind, so each kind comes out once, with
      // its last example.
      const faults = new Map<string, string>();
      // A minute on either side counts as cut too: a cut from minute 10 to 20 excuses the times
      // from minute 9 to 21.
      const wasCut = (due: number): boolean =>
        cuts.some(([from, to]) => due >= start + from - MINUTE && due <= start + to + MINUTE);
      for (const { id, once } of all) {
        const holder = server.holds.get(id)?.holder?.replicaId;
        const on = devices.filter(({ switches }) => switches.taskOn(id)).map(({ name }) => name);
        // A holder's replica id is the device's name, so the two can be compared. Nobody on gives
        // an empty text, which fits a record without a holder; both on gives "Desk,Lap", which
        // fits no holder.
        if (on.join() !== (holder ?? ''))
          faults.set('the devices and the server disagree', `${id}: ${on.join()}, ${holder}`);
        const ran: number[] = [];
        for (const { office, name } of devices) {
          for (const { startedAt } of await office.occurrences(id)) {
            ran.push(Date.parse(startedAt));
            say(`${((Date.parse(startedAt) - start) / 1000).toFixed(1)} s ${name} ran ${id}`);
          }
        }
        const isOff = touched.get(id)?.includes('off');
        const dues = once
          ? [once]
          : Array.from({ length: LASTS / EVERY }, (_, n) => start - START_LATE + (n + 1) * EVERY);
        for (const due of dues) {
          // A recurring time owns the ten minutes up to the next one: a run at 1200 s counts for
          // the time at 1195 s. A task that is due once may begin however late.
          const begun = ran.filter((at) => at >= due && (once || at < due + EVERY)).length;
          const missedAt = missed.get(`${id} ${new Date(due).toISOString()}`);
          const about = `${id} of ${(due - start) / 1000} s`;
          if (begun > 1 && !wasCut(due)) faults.set('a time was kept by both', about);
          // Nobody could be asked whether the other device had kept it.
          const isKnown = missedAt !== undefined && !wasCut(due) && !wasCut(missedAt);
          if (begun > 0 && isKnown) faults.set('a time was kept, and shown as missed', about);
          // The seventh time, at 4195 s, comes 5 s before the end, which leaves little room to
          // keep it or show it as missed. The bound of 4140 s takes it out of this check.
          if (begun === 0 && missedAt === undefined && !isOff && due < start + LASTS - MINUTE)
            faults.set('a time vanished', about);
        }
      }
      return Array.from(faults, ([kind, about]) => `seed ${seed}: ${kind}: ${about}`);
    }
  } finally {
    for (const { office } of devices) await office?.close();
  }
}
