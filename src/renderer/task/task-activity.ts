/*
 * Shows what the runs of the saved task did, grouped by day, with steps, costs and final texts.
 * Occurrences and runs from SavedTask go through activityEntries and groupByDay into the template.
 * Opening an occurrence adds its id to openIds, and the effect in the constructor then reads the
 * details of those ended runs that were not asked for before. Such a read fills results with the
 * text and #older with the run itself, which feeds back into the entries.
 */
import { Component, computed, effect, inject, signal, untracked } from '@angular/core';
import type { AgentRun, ThreadMessage } from '@corvelane/protocol';
import { EngineService } from '../app/engine/engine-service.ts';
import { MarkdownPipe } from '../app/markdown/markdown-pipe.ts';
import { ProseLinks } from '../app/markdown/prose-links.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { ranOnLabel } from '../parts/work/ran-on.ts';
import { AgentAvatarComponent } from '../ui/agents/agent-avatar.ts';
import { toggled } from '../ui/behaviour/toggled.ts';
import { Button } from '../ui/controls/button.ts';
import { costValue } from '../ui/format/costs.ts';
import { occurrenceStatusLabel, occurrenceTriggerLabel, stepStateLabel } from '../ui/format/labels.ts';
import { runDuration } from '../ui/format/time.ts';
import { RelativeTimePipe } from '../ui/format/time-pipes.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Panel } from '../ui/layout/panel.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { Badge, type BadgeTone } from '../ui/status/badge.ts';
import { type ActivityEntry, activityEntries, groupByDay, lastAssistantText } from './activity.ts';
import { SavedTask } from './saved-task.ts';

/**
 * Serves both occurrence statuses and step states, as the template calls toneOf() with either. A
 * state that is not listed gets the soft tone.
 */
const TONES: Readonly<Record<string, BadgeTone>> = {
  running: 'accent',
  waiting: 'warning',
  review: 'warning',
  'awaiting-person': 'warning',
  question: 'warning',
  failed: 'destructive',
};
/**
 * Statuses that are missing here get the check mark from iconOf(). A running run does not come
 * that far, because the template draws a spinner for it.
 */
const RUN_ICONS: Readonly<Partial<Record<AgentRun['status'], string>>> = {
  failed: 'lucideCircleX',
  cancelled: 'lucideCircleAlert',
  stopped: 'lucideCircleAlert',
};

/** What came of a task so far: its runs with their steps, and in their own words what they found. */
@Component({
  selector: 'cvl-task-activity',
  imports: [AgentAvatarComponent, Badge, Button, Icon, MarkdownPipe, Panel, ProseLinks, RelativeTimePipe, Tooltip],
  host: { class: 'cvl-form-part cvl-activity' },
  template: `
    <header>
      <h2 class="flex-1">Activity</h2>
      <span class="cvl-meta num">{{ entries().length }} {{ entries().length === 1 ? 'run' : 'runs' }}</span>
    </header>
    @if (entries().length) {
      <div cvlPanel="flush">
        @for (group of days(); track group.day) {
          @if (saved.isRecurring()) {
            <h3 class="cvl-section">{{ group.day }}</h3>
          }
          @for (entry of group.entries; track entry.occurrence.id) {
            @let occurrence = entry.occurrence;
            @let isOpen = openIds().has(occurrence.id);
            <article>
              <button [attr.aria-expanded]="isOpen" (click)="setOpen(occurrence.id, !isOpen)">
                <cvl-icon [name]="isOpen ? 'lucideChevronDown' : 'lucideChevronRight'" size="12" />
                <span [cvlBadge]="toneOf(occurrence.status)">{{ statusLabel(occurrence.status) }}</span>
                <span class="min-w-0 flex-1 truncate text-start"
                  >{{ occurrence.startedAt | relativeTime }}{{ originOf(entry) }}</span
                >
                <span class="cvl-meta num">{{
                  joined(duration(occurrence.startedAt, occurrence.endedAt), entry.cost)
                }}</span>
              </button>
              @if (isOpen) {
                <div>
                  @if (noteOf(entry); as note) {
                    <p class="select-text" [class.text-destructive]="occurrence.status === 'failed'">{{ note }}</p>
                  }
                  <ol>
                    @for (part of entry.steps; track $index) {
                      <li>
                        <div>
                          <b>{{ saved.nameOf(part.step) }}</b>
                          <span [cvlBadge]="toneOf(part.step.state)">{{ stepLabel(part.step.state) }}</span>
                          @if (part.step.tickedBy; as person) {
                            <span class="cvl-meta">marked done by {{ person.displayName || person.id }}</span>
                          }
                        </div>
                        @for (run of part.runs; track run.id) {
                          <div>
                            @if (run.status === 'running') {
                              <i class="cvl-spinner text-primary" role="img" aria-label="Running"></i>
                            } @else {
                              <cvl-icon
                                size="14"
                                [name]="iconOf(run)"
                                [class.text-destructive]="run.status === 'failed'"
                              />
                            }
                            <cvl-agent-avatar [agent]="engine.avatarFor(run.agentId)" aria-hidden="true" />
                            <span>{{ engine.agentName(run.agentId) }}</span>
                            <span class="cvl-meta num">{{
                              joined(duration(run.startedAt, run.endedAt), cost(run.costUsd, run.costStatus))
                            }}</span>
                            <span
                              class="min-w-0 flex-1 truncate text-destructive"
                              cvlTooltipWhenCut
                              [cvlTooltip]="run.errorMessage ?? ''"
                              >{{ run.errorMessage }}</span
                            >
                            <button cvlButton variant="ghost" size="sm" edge="end" (click)="ui.openRun(run.id)">
                              <cvl-icon name="lucideMessageCircle" size="12" />Open chat
                            </button>
                          </div>
                          @if (run.status !== 'running') {
                            @switch (results().get(run.id)) {
                              @case (undefined) {
                                <p class="cvl-meta">Loading result…</p>
                              }
                              @case (null) {
                                <p class="cvl-meta">
                                  This run has no final text result. Open chat for its full transcript.
                                </p>
                              }
                              @default {
                                <section [attr.aria-label]="'Result of ' + saved.nameOf(part.step)">
                                  <p class="cvl-meta">Result</p>
                                  <div
                                    cvlProseLinks
                                    class="cvl-md select-text"
                                    [innerHTML]="results().get(run.id) | markdown"
                                  ></div>
                                </section>
                              }
                            }
                          }
                        }
                      </li>
                    }
                  </ol>
                </div>
              }
            </article>
          }
        }
      </div>
    } @else {
      <p class="cvl-meta">No runs yet.</p>
    }
  `,
})
export class TaskActivityComponent {
  protected readonly saved = inject(SavedTask);
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);

  /**
   * Ids of occurrences, not of runs. The effect reads this, so opening an occurrence is what
   * starts the reading of its results.
   */
  protected readonly openIds = signal<ReadonlySet<string>>(new Set());
  /** What each ended run said last, null for nothing. */
  protected readonly results = signal<ReadonlyMap<string, string | null>>(new Map());
  /** Runs that are too old for the list; they come with their result. */
  readonly #older = signal<readonly AgentRun[]>([]);
  /**
   * A plain set and not a signal: the effect reads it and #loadResult() writes to it, and that
   * must not make the effect run again.
   */
  readonly #asked = new Set<string>();

  /**
   * A run can be in both lists, because #loadResult() puts each ended run that it reads into
   * #older, even one that SavedTask has already. The one from SavedTask then stands later in the
   * array.
   */
  protected readonly entries = computed(() =>
    activityEntries(this.saved.occurrences(), [...this.#older(), ...(this.saved.runs() ?? [])]),
  );
  /**
   * The groups are made for tasks that do not recur too; the template only leaves out their day
   * headings.
   */
  protected readonly days = computed(() => groupByDay(this.entries()));

  protected readonly statusLabel = occurrenceStatusLabel;
  protected readonly stepLabel = stepStateLabel;
  protected readonly duration = runDuration;
  protected readonly cost = costValue;

  constructor() {
    effect(() => {
      // flatMap keeps an id as one string and drops the empty arrays, so it filters and maps in
      // one go. Running runs are held back because they have no result yet; when one ends and
      // runs() changes, the effect runs again and reads it.
      const running = new Set((this.saved.runs() ?? []).flatMap(({ id, status }) => (status === 'running' ? id : [])));
      // Say an open occurrence has steps with the runs a, b and c, where a is running and b was
      // asked for before: only c is left. A run that runs() does not list is not held back either,
      // which is how older runs come in.
      const wanted = this.saved
        .occurrences()
        .filter(({ id }) => this.openIds().has(id))
        .flatMap(({ steps }) => steps.flatMap(({ runIds }) => runIds))
        .filter((id) => !running.has(id) && !this.#asked.has(id));
      // The first part of #loadResult() runs at once, inside the effect. Without untracked, any
      // signal read there would become a dependency of the effect.
      untracked(() => wanted.forEach((id) => void this.#loadResult(id)));
    });
  }

  protected setOpen(id: string, open: boolean): void {
    this.openIds.update((ids) => toggled(ids, id, open));
  }

  protected toneOf(state: string): BadgeTone {
    return TONES[state] ?? 'soft';
  }

  protected iconOf({ status }: AgentRun): string {
    return RUN_ICONS[status] ?? 'lucideCircleCheck';
  }

  protected joined(...texts: string[]): string {
    // Empty texts are dropped before joining, so a missing cost leaves no dangling dot: '2 min'
    // and '' give '2 min', while '2 min' and '$0.10' give '2 min · $0.10'.
    return texts.filter(Boolean).join(' · ');
  }

  /** What a run says of itself below is not said twice. */
  protected noteOf({ occurrence: { note }, steps }: ActivityEntry): string | undefined {
    // Only an exact match with the error message of one of the runs hides the note; a note with
    // any other wording is shown beside it.
    return steps.some(({ runs }) => runs.some(({ errorMessage }) => errorMessage === note)) ? undefined : note;
  }

  protected originOf({ occurrence }: ActivityEntry): string {
    const facts = [occurrenceTriggerLabel(occurrence.trigger), ranOnLabel(occurrence, this.saved.elsewhere())];
    // Each fact brings its own separator in front, because the text follows directly on the
    // relative time. 'Scheduled' and '' give ' · Scheduled', and two empty facts give an empty
    // string.
    return facts.flatMap((fact) => (fact ? ` · ${fact}` : [])).join('');
  }

  async #loadResult(runId: string): Promise<void> {
    // Marked before the wait, so the effect does not ask again while the answer is on its way. If
    // the run turns out to be still running, the id is taken out, and the next change in the runs,
    // the occurrences or the open ids asks anew.
    this.#asked.add(runId);
    try {
      const { run, messages } = await this.engine.runDetails(runId);
      // The list may have been ahead of the run's end.
      if (run.status === 'running') return void this.#asked.delete(runId);
      this.#older.update((runs) => [...runs, run]);
      this.#setResult(runId, lastAssistantText(messages as ThreadMessage[], runId));
    } catch {
      // A failed read is stored like a run without text, so the loading line goes away. The id
      // stays in #asked, so it is not read again while this component lives.
      this.#setResult(runId, null);
    }
  }

  #setResult(runId: string, text: string | null): void {
    // A new Map each time, because a signal compares by reference and the same map would not
    // update the view. The template tells three cases apart: undefined while there is no entry,
    // null for no text, and otherwise the text.
    this.results.update((results) => new Map(results).set(runId, text));
  }
}
