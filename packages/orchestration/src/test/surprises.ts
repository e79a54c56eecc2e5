// A person, agents, the clock and the power supply do whatever they like, at random and repeatable by seed. Beside them
// somebody notes what should have happened, and at the end everybody does what is asked of them.
import { actionsIn } from '@corvelane/agents/actions/derive';
import type { Task } from '@corvelane/protocol';
import { isRelayedMessage } from '@corvelane/protocol/model/threads/threads';
import { nextCronRun, previousCronRun } from '@corvelane/protocol/util/cron';
import type { Reply } from '../../../../e2e/stand-ins/model-server.ts';
import { currentStep } from '../occurrences/steps.ts';
import { isLive } from '../occurrences/store.ts';
import { dyingDisk } from './dying-disk.ts';
import { MINUTE, Office } from './office.ts';
import { randomOf } from './random.ts';

type Deed = { after: number; what: string; name?: string; task?: Partial<Task>; by?: number; writes?: number };

/**
 * Beginnings of prompts, which the patterns in `REPLIES` match. `Office` also looks for "hang" at
 * the start, to leave such turns out of its waiting.
 */
const WISHES = ['', '', '', 'ask ', 'hand on ', 'fail ', 'write left ', 'write right ', 'hang '];
const CRONS = ['*/15 * * * *', '7 * * * *', '20,50 * * * *'];

/**
 * Draws 3 to 11 deeds. The order of the draws is part of what a seed means: one draw more or less
 * changes everything after it, and a seed noted earlier plays another life.
 */
function deedsOf(seed: number): Deed[] {
  const random = randomOf(seed ^ 0x5bd1e995);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  const deeds: Deed[] = [];
  const count = 3 + Math.floor(random() * 9);
  for (let n = 0; n < count; n++) {
    // A pick of 5 and a draw of 0.25 give 5 × 60000 × 0.75 = 225000 ms. The gaps run from 0.6
    // seconds to just under 45 minutes.
    const after = Math.round(pick([0.02, 0.5, 1, 5, 15, 30]) * MINUTE * (0.5 + random()));
    const name = pick(['Xylo', 'Yard', 'Zinc']);
    // The first deed makes a task, so that the others have something to work on. Words that stand
    // in the list more than once come up more often: death is 3 of 25. Each word needs its entry
    // in `actions`.
    const what =
      n === 0
        ? 'make'
        : pick(
            'make make make edit rename delete off on run duty chat chat approve changes both tick answer retry follow death death death restart sleep clock'.split(
              ' ',
            ),
          );
    const kind = pick(['cron', 'cron', 'at', 'plain', 'on']);
    const task: Partial<Task> = {
      prompt: pick(WISHES),
      agent: pick(['agt_scout', 'agt_boss', 'agt_scout', undefined]),
      ...(kind === 'cron' && { schedule: pick(CRONS) }),
      ...(kind === 'at' && { at: String(pick([1, 5, 20])) }),
      ...(kind === 'on' && {
        on: [
          pick([
            { event: 'task.finished' as const },
            { event: 'page.changed' as const, in: 'left' },
            { event: 'page.created' as const, in: 'right' },
          ]),
        ],
      }),
      ...(random() < 0.3 && { requireReview: true }),
    };
    const by = what === 'sleep' ? pick([2, 30, 90]) : pick([-120, -10, 10, 120]);
    deeds.push({ after, what, name, task, by: by * MINUTE, writes: Math.floor(random() * 40) });
  }
  return deeds;
}

interface Due {
  at: number;
  /** The application was there at that moment, awake. */
  onTime: boolean;
  /** How long it may still take until something comes of it. */
  left: number;
}
/**
 * What is expected of one task. `form` is its timing and whether it may run, `from` the moment up
 * to which due times have been worked out, and `due` those that nothing has come of yet.
 */
interface Watched {
  form: string;
  from: number;
  due: Due[];
}

/**
 * In looks 15 seconds apart, a due time has 10 seconds left after six of them and counts as
 * vanished at the seventh.
 */
const GRACE = 100_000;
const DAY = 24 * 60 * MINUTE;
const notHere = (): never => {
  throw new Error('not here');
};

/** What the agents do, by the first words of what they are asked. */
const call = (name: string, input: object) => ({ calls: [{ name, input }] });
/**
 * The task that is handed on has the prompt "Count the trees", which begins like none of these
 * patterns, so it does not itself hand on another.
 */
const REPLIES: Reply[] = [
  { to: '^ask', ...call('ask_user', { question: 'Oak or elm?' }) },
  { to: '^hand on', ...call('create_task', { agent: 'agt_boss', title: 'Count', prompt: 'Count the trees' }) },
  { to: '^fail', status: 401, message: 'No such key' },
  { to: '^write left', ...call('write_file', { path: 'left/a.md', content: 'x', append: true }) },
  { to: '^write right', ...call('write_file', { path: 'right/a.md', content: 'x', append: true }) },
  { to: '^hang', text: 'one two three', breaks: 'stall' },
];

/** Lives through an hour or two full of surprises, and answers what went wrong, each kind once. */
export async function surprise(seed: number, say?: (line: string) => void): Promise<string[]> {
  // Stands before the office opens, so that its writes already go through the counted functions.
  dyingDisk.install();
  dyingDisk.left = Infinity;
  const office = await Office.open();
  try {
    office.place.models.reply(...REPLIES);
    return (await play(office, deedsOf(seed), say)).map((fault) => `seed ${seed}: ${fault}`);
  } finally {
    // The disk comes back first, since closing may write and a dead disk throws. Hanging turns
    // have to be cancelled, because `idle` does not wait for them.
    dyingDisk.left = Infinity;
    const { orchestrator } = office.shift;
    for (const runId of orchestrator.activeIds()) orchestrator.cancel(runId);
    await office.idle();
    await office.close();
    dyingDisk.uninstall();
  }
}

/**
 * Plays the deeds with time passing in between, while a listener and `look` keep their own account
 * of what was due. Then it switches the tasks off, lets the open work run out and judges what is
 * left in the store.
 */
async function play(
  office: Office,
  deeds: readonly Deed[],
  say: (line: string) => void = () => undefined,
): Promise<string[]> {
  const faults = new Map<string, string>();
  const fault = (kind: string, about: string): void => {
    say(`!! ${kind}: ${about}`);
    if (!faults.has(kind)) faults.set(kind, about);
  };
  const { engine, store } = office.place;
  const watched = new Map<string, Watched>();
  const seen = new Set<string>();
  // Holds two sorts of key: `id@time` for a time that was kept, and `id missed time` for one that
  // was shown as missed.
  const used = new Set<string>();
  let watching = true;
  // As `look` last saw them. The listener and the choice of a deed's task work from this list, not
  // from the pages as they are at that moment.
  let tasks: readonly Task[] = [];
  let offDuty = new Set<string>();
  const iso = (at: number): string => new Date(at).toISOString().slice(5, 19);

  // The extra millisecond puts the search just behind the moment, so that a start at exactly
  // 08:15:00.000 counts for 08:15.
  const dueBefore = (task: Task, moment: number): number | undefined =>
    task.schedule
      ? previousCronRun(task.schedule, new Date(moment + 1))?.getTime()
      : task.at
        ? Date.parse(task.at)
        : undefined;

  const stopHearing = engine.events.on((event) => {
    // An occurrence is updated many times but examined only at its first event, for its start is
    // what matters here.
    if (event.type === 'occurrence.updated' && !seen.has(event.occurrenceId)) {
      seen.add(event.occurrenceId);
      void office.shift.occurrences.read(event.occurrenceId).then((occurrence) => {
        const task = tasks.find(({ id }) => id === occurrence?.taskId);
        if (!occurrence || !task || (occurrence.trigger !== 'cron' && occurrence.trigger !== 'at')) return;
        const due = dueBefore(task, Date.parse(occurrence.startedAt));
        say(`${iso(office.clock.now())} ${task.name} began for ${due && iso(due)}, ${occurrence.status}`);
        const key = `${task.id}@${due}`;
        if (used.has(key) && watching) fault('a time was kept twice', `${task.name} ${due && iso(due)}`);
        used.add(key);
        const watch = watched.get(task.id);
        // One start settles everything that was waiting, so times that piled up during a gap need
        // only one occurrence between them.
        if (watch) watch.due = [];
      });
    }
    if (event.type === 'occurrences.changed') {
      for (const task of tasks) {
        const missed = office.shift.jobs.missedAt(task.path);
        if (missed === null || used.has(`${task.id} missed ${missed}`)) continue;
        used.add(`${task.id} missed ${missed}`);
        say(`${iso(office.clock.now())} ${task.name} missed ${missed}`);
        const watch = watched.get(task.id);
        if (!watch || !watching) continue;
        // A missed mark needs a due time behind it. Tasks with an `at` are left out of this check.
        if (watch.due.length === 0 && task.schedule)
          fault('shown as missed without being due', `${task.name} ${missed}`);
        // Times that fell into a gap may be missed, but one that came up while the process was
        // there and awake had to be kept.
        const kept = watch.due.find(({ onTime }) => onTime);
        if (kept) fault('on time, but not kept', `${task.name} ${iso(kept.at)}`);
        watch.due = [];
      }
    }
  });

  // Brings the account up to date after `ms` have passed. `gap` says that the process was away or
  // the clock was moved, which excuses lateness and starts the grace anew.
  const look = async (ms: number, gap: boolean): Promise<void> => {
    tasks = await office.shift.scheduler.tasks();
    if (!watching) return;
    const now = office.clock.now();
    for (const task of tasks) {
      if (!task.schedule && !task.at) continue;
      const may = !task.status && task.enabled && !offDuty.has(task.agent ?? '');
      const form = JSON.stringify([may, task.schedule, task.at]);
      let watch = watched.get(task.id);
      // A change of schedule, date or permission starts a new account from now, and drops what was
      // due under the old one.
      if (watch?.form !== form) watched.set(task.id, (watch = { form, from: now, due: [] }));
      if (!may) continue;
      for (const due of watch.due) {
        if (gap) Object.assign(due, { onTime: false, left: GRACE });
        else due.left -= ms;
        if (due.left > 0) continue;
        fault('a time vanished', `${task.name} ${iso(due.at)}`);
        // Keeps the same time from being reported again at each later look.
        due.left = Infinity;
      }
      // If the clock was set back from 10:00 to 08:00, `from` follows it to 08:00. For a schedule
      // it also never lies more than a day back, which bounds the loop below.
      watch.from = Math.max(Math.min(watch.from, now), task.schedule ? now - DAY : 0);
      watch.due = watch.due.filter(({ at }) => at <= now);
      for (;;) {
        const next = task.schedule ? nextCronRun(task.schedule, new Date(watch.from))?.getTime() : Date.parse(task.at!);
        if (next === undefined || next > now || next <= watch.from) break;
        watch.from = next;
        // The start may have been heard before this look, and then nothing is owed any more.
        if (!used.has(`${task.id}@${next}`)) watch.due.push({ at: next, onTime: !gap, left: GRACE });
      }
      watch.from = Math.max(watch.from, now);
    }
  };

  const pass = async (ms: number): Promise<void> => {
    // Goes in slices, 40 seconds as 15, 15 and 10, so that a death is noticed soon and the grace
    // is counted finely.
    for (let left = ms; left > 0; left -= 15_000) {
      await office.pass(Math.min(left, 15_000));
      if (dyingDisk.left <= 0) await restart();
      await look(Math.min(left, 15_000), false);
    }
  };
  const restart = async (): Promise<void> => {
    say(`${iso(office.clock.now())} -- the process dies`);
    // The disk dies before anything is stopped, so that stopping and cancelling cannot tidy up
    // files that a real death would leave as they were. It comes back only when the old turns and
    // timers are gone, just before the new shift reads the folder.
    dyingDisk.left = 0;
    const { orchestrator } = office.shift;
    office.stop();
    for (const runId of orchestrator.activeIds()) orchestrator.cancel(runId);
    await office.idle();
    office.clock.forget();
    dyingDisk.left = Infinity;
    await office.begin();
    await look(0, true);
  };

  const each = async (state: string, then: (id: string) => Promise<unknown>): Promise<void> => {
    for (const occurrence of await office.shift.occurrences.live()) {
      if (currentStep(occurrence)?.state === state) await then(occurrence.id).catch(() => undefined);
    }
  };
  const chat = async (prompt: string): Promise<string> => {
    const { orchestrator } = office.shift;
    const persona = (await orchestrator.personas()).find(({ id }) => id === 'agt_scout')!;
    const { runId } = await orchestrator.start({ persona, prompt });
    return runId;
  };
  const answer = async (): Promise<void> => {
    for (const { id } of await store.listThreads()) {
      // Answers the first open question of a thread; a further one waits for the next call.
      // Threads with a run under way are left alone.
      const [question] = (await store.fromTranscript(id, actionsIn)).questions;
      if (!question || office.shift.orchestrator.isRunningThread(id)) continue;
      const decisions = [{ id: question.id, toolCallId: question.toolCallId, approved: true, answer: 'Elm' }];
      await office.shift.orchestrator.continueThread(id, { decisions });
    }
  };

  const actions: Record<string, (deed: Deed, task: Task | undefined) => Promise<unknown>> = {
    make: async ({ name = '', task = {} }, known) => {
      if (known) return;
      const at = task.at && new Date(office.clock.now() + Number(task.at) * MINUTE).toISOString();
      await office.task(name, {
        ...task,
        id: `tsk_${name.toLowerCase()}${seen.size}x${used.size}`,
        at,
        prompt: `${task.prompt}${name}`,
      });
    },
    edit: async ({ task = {} }, known) => {
      if (!known || (!task.schedule && !task.at)) return;
      const at = task.at && new Date(office.clock.now() + Number(task.at) * MINUTE).toISOString();
      // Writes the page anew under its id. Without the old status the task may run again, and
      // `office.task` also switches it on.
      await office.task(known.name, { ...known, schedule: task.schedule, at, status: undefined, statusAt: undefined });
    },
    // Xylo becomes Xyloi and keeps its id. Later deeds still find it, because they look for a name
    // that begins with theirs.
    rename: async (_, task) => task && engine.pageRename(task.path, `team:Tasks/${task.name}i.md`, engine.userActor),
    delete: async (_, task) => task && engine.pageDelete(task.path, engine.userActor),
    off: async (_, task) => task && office.shift.switchedOn.setTask(task.id, false),
    on: async (_, task) => task && office.shift.switchedOn.setTask(task.id, true),
    run: async (_, task) => task && office.shift.scheduler.fireTask(task),
    duty: async () => {
      const off = offDuty.size === 0;
      office.agent('scout', off ? 'active: false\n' : '');
      await office.idle();
      // Noted only after the office has settled, so `look` goes by the new duty once the agent's
      // page has been taken in.
      offDuty = new Set(off ? ['agt_scout'] : []);
    },
    chat: async ({ task }) => chat(`${task?.prompt}something`),
    approve: () => each('review', (id) => office.shift.scheduler.approve(id, notHere)),
    changes: () => each('review', (id) => office.shift.scheduler.requestChanges(id, 'Again', notHere)),
    // Two decisions that exclude each other, made at once. `allSettled` accepts that either is
    // refused; the judging at the end shows whether the occurrence survived it.
    both: () =>
      each('review', (id) =>
        Promise.allSettled([
          office.shift.scheduler.requestChanges(id, 'Again', notHere),
          office.shift.scheduler.approve(id, notHere),
        ]),
      ),
    tick: () => each('awaiting-person', (id) => office.shift.scheduler.tickOff(id, notHere, engine.userActor)),
    answer,
    retry: async () => {
      for (const { id, status } of await office.shift.occurrences.list()) {
        if (status === 'failed') await office.shift.scheduler.retry(id, notHere);
      }
    },
    follow: async () => {
      const threadId = await chat('Look later');
      await office.idle();
      const dueAt = new Date(office.clock.now() + 5 * MINUTE).toISOString();
      await office.followUp({ id: `fu_${threadId}`, threadId, dueAt });
    },
    // Only sets how many writes are left. The process lives on until they are used up, and `pass`
    // or the loop over the deeds then restarts it.
    death: async ({ writes = 0 }) => void (dyingDisk.left = writes),
    restart,
    sleep: async ({ by = 0 }) => {
      // `jump` moves the time without running timers, as when a computer sleeps.
      office.clock.jump(Math.abs(by));
      await look(Math.abs(by), true);
    },
    clock: async ({ by = 0 }) => {
      office.clock.jump(by);
      await look(0, true);
    },
  };

  for (const deed of deeds) {
    await pass(deed.after);
    say(`${iso(office.clock.now())} ${deed.what} ${deed.name} ${JSON.stringify(deed.task)} ${deed.by} ${deed.writes}`);
    const task = tasks.find(({ name }) => name.startsWith(deed.name ?? '-'));
    // A refused deed, or one cut short by the dying disk, is no fault. It is only told, and what
    // it leaves behind is judged later.
    await actions[deed.what]!(deed, task).catch((error: unknown) => say(`   ${String(error)}`));
    await office.idle();
    if (dyingDisk.left <= 0) await restart();
    await look(0, false);
  }
  // Four minutes are longer than the grace, so times that fell due during the last deeds still get
  // their verdict.
  await pass(4 * MINUTE);

  // Nothing new begins, and everybody does what is asked of them.
  watching = false;
  dyingDisk.left = Infinity;
  office.agent('scout');
  for (const { id } of tasks) await office.shift.switchedOn.setTask(id, false);
  let quietFor = 0;
  // Ends after three rounds in a row without a new run, or gives up after 40 rounds, which are 80
  // minutes on the clock.
  for (let n = 0; n < 40 && quietFor < 3; n++) {
    const before = (await store.listRuns()).length;
    for (const what of ['approve', 'tick', 'answer'])
      await actions[what]!({ after: 0, what }, undefined).catch(() => undefined);
    await office.pass(2 * MINUTE);
    quietFor = (await store.listRuns()).length === before ? quietFor + 1 : 0;
  }
  if (quietFor < 3) fault('no end', `${(await store.listRuns()).length} runs`);
  await judge();
  stopHearing();
  return Array.from(faults, ([kind, about]) => `${kind}: ${about}`);

  async function judge(): Promise<void> {
    const runs = await store.listRuns();
    const all = await office.shift.occurrences.list();
    // A thread whose run is still running is excused below, since hanging turns are meant to have
    // no end.
    const hangs = (threadId: string): boolean =>
      runs.some((run) => run.threadId === threadId && run.status === 'running');
    const threadsOf = (id: string): string[] => runs.flatMap((run) => (run.occurrenceId === id ? [run.threadId] : []));
    // By now each live occurrence needs a hanging run to explain it.
    for (const occurrence of all.filter(isLive)) {
      if (!threadsOf(occurrence.id).some(hangs)) fault('stuck', JSON.stringify(occurrence));
    }
    for (const run of runs.filter(({ occurrenceId }) => occurrenceId)) {
      const occurrence = all.find(({ id }) => id === run.occurrenceId);
      if (occurrence && !occurrence.steps.some(({ runIds }) => runIds.includes(run.id)))
        fault('a run in no step', run.id);
    }
    for (const task of await office.shift.scheduler.taskStatuses()) {
      const mine = all.filter(({ taskId, status }) => taskId === task.id && status !== 'skipped');
      // A report is owed only while the thread that it should go to still exists.
      const parent = task.reportTo && (await store.readMeta(task.reportTo)) ? task.reportTo : undefined;
      if (parent === undefined || hangs(parent) || mine.some(isLive)) continue;
      if (mine.length === 0 && task.missedAt === null) fault('handed on, never begun', task.name);
      const told = (await store.readMessages(parent)).flatMap(({ metadata }) => metadata?.reportOf ?? []);
      // A report may name the occurrence or one of its threads; a single one is enough for the
      // task.
      const heard = mine.flatMap(({ id }) => [id, ...threadsOf(id)]).filter((id) => told.includes(id));
      if (mine.length > 0 && heard.length === 0) fault('handed on, no report', `${task.name} ${JSON.stringify(mine)}`);
    }
    for (const { id } of await store.listThreads()) {
      const messages = await store.readMessages(id);
      // Only the last relayed message is looked at, because an answer or a run after it covers the
      // earlier ones too.
      const at = messages.findLastIndex(({ metadata }) => isRelayedMessage(metadata));
      const told = messages[at]?.metadata?.at;
      if (told === undefined || hangs(id) || messages.slice(at).some(({ role }) => role === 'assistant')) continue;
      const read = runs.some((run) => run.threadId === id && run.startedAt > told);
      // Threads with more than ten relayed messages are exempt from this check.
      if (!read && messages.filter(({ metadata }) => isRelayedMessage(metadata)).length <= 10)
        fault('a message nobody read', id);
    }
  }
}
