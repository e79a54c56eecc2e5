import { computed, DestroyRef, effect, inject, Service, signal, untracked } from '@angular/core';
import type { AgentRun } from '@corvelane/protocol';
import { inBackground, turns } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { ClockService } from '../../ui/behaviour/clock.ts';
import { withRanOn } from './ran-on.ts';
import { inboxGroups } from './inbox-groups.ts';

/** What waits for the person, in every conversation and all other work. */
@Service()
export class InboxService {
  readonly #engine = inject(EngineService);
  readonly #clock = inject(ClockService);
  readonly #titles = signal<ReadonlyMap<string, string>>(new Map());
  readonly #runs = signal<readonly AgentRun[]>([]);
  readonly #runsTurn = turns();

  readonly groups = computed(() => {
    const { waiting, pending, registrations, personas, tasks, occurrences, projects, occurrencesElsewhere } =
      this.#engine;
    const devices = occurrencesElsewhere();
    return inboxGroups({
      waiting: waiting(),
      runs: this.#runs(),
      threadTitles: this.#titles(),
      registrations: registrations(),
      personas: personas(),
      tasks: tasks(),
      pending: pending(),
      occurrences: occurrences(),
      projects: projects(),
      now: this.#clock.minute(),
    }).map((group) => ({
      ...group,
      items: group.items.map((item) =>
        item.kind === 'taskTurn' ? { ...item, card: withRanOn(item.card, devices) } : item,
      ),
    }));
  });
  readonly count = computed(() => this.groups().reduce((sum, { items }) => sum + items.length, 0));
  readonly untitledThreads = computed(() =>
    this.groups().flatMap(({ source }) =>
      source.kind === 'conversation' && !this.#titles().has(source.threadId) ? [source.threadId] : [],
    ),
  );

  constructor() {
    const reload = (): void => inBackground('Reading the recent runs', this.loadRuns());
    effect(() => {
      if (this.#engine.connectionId()) untracked(reload);
    });
    const stop = this.#engine.onEngineEvent((event) => {
      if (event.type !== 'run.updated') return;
      const { run } = event;
      this.#runs.update((runs) => [...runs.filter(({ id }) => id !== run.id), run]);
      if (run.status !== 'running') reload();
    });
    inject(DestroyRef).onDestroy(stop);
  }

  async loadRuns(): Promise<void> {
    const isNewest = this.#runsTurn();
    const before = new Set(this.#runs());
    const runs = await this.#engine.allRuns();
    if (!isNewest()) return;
    // What an event told meanwhile is newer than the answer.
    const told = this.#runs().filter((run) => !before.has(run));
    this.#runs.set([...runs.filter(({ id }) => !told.some((run) => run.id === id)), ...told]);
  }

  async loadThreadTitles(): Promise<void> {
    const threads = await this.#engine.threadsOf();
    this.#titles.set(new Map(threads.map(({ id, title }) => [id, title])));
  }
}
