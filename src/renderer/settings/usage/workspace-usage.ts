import {
  afterNextRender,
  Component,
  computed,
  effect,
  inject,
  Injector,
  output,
  signal,
  untracked,
  viewChildren,
} from '@angular/core';
import type { SpendWindow } from '@corvelane/protocol';
import { inputOutputTokens } from '@corvelane/protocol/model/agents/costs';
import { formatPercent, formatTokenCount, percentOf } from '@corvelane/protocol/util/amounts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { Segments } from '../../ui/controls/segments.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { Note } from '../../ui/status/note.ts';
import { Tab, TABS } from '../../ui/tabs/tabs.ts';
import { CloudChargesComponent } from './cloud-charges.ts';
import { DayChart } from './day-chart.ts';
import { agentSeries, amountFormat, dayLabel, heroFigure, type Metric, rangeLabel, runsLine } from './figures.ts';
import { SpendTableComponent } from './spend-tables.ts';
import { usagePeriod } from './usage-period.ts';

type Breakdown = 'agents' | 'models' | 'plans' | 'cloud';

const PERIODS: readonly { value: SpendWindow; label: string }[] = [
  { value: '7d', label: '7d' },
  { value: '30d', label: '30d' },
  { value: '90d', label: '90d' },
  { value: 'month', label: 'Current month' },
];
const METRICS: readonly { value: Metric; label: string }[] = [
  { value: 'cost', label: 'Cost' },
  { value: 'tokens', label: 'Tokens' },
];

/** What the agents of the open workspace used over some days, and what the cloud charged for it. */
@Component({
  selector: 'cvl-workspace-usage',
  imports: [CloudChargesComponent, DayChart, EmptyState, Icon, Note, Panel, Segments, SpendTableComponent, TABS],
  host: { class: 'grid grid-cols-1 gap-3 pt-4' },
  template: `
    <header>
      <h2 class="font-semibold">This workspace</h2>
      <p class="cvl-meta">
        {{ range() ? range() + ' · ' : '' }}estimated from token counts and the bundled model price list
      </p>
    </header>
    <div class="flex flex-wrap justify-between gap-2">
      <cvl-segments label="Usage metric" [options]="metrics" [value]="metric()" (valueChange)="metric.set($event)" />
      <cvl-segments
        label="Usage window"
        [options]="periods"
        [value]="period.chosen()"
        (valueChange)="period.choose($event)"
      />
    </div>
    @if (period.failure(); as failure) {
      <p cvlNote="error">{{ failure }}</p>
    } @else if (period.summary(); as summary) {
      <section cvlPanel class="cvl-used" aria-label="Used" [attr.aria-busy]="period.isReading()">
        <header>
          <div>
            <b>{{ hero() }}</b>
            <p class="cvl-meta">{{ runs() }}</p>
          </div>
          <dl>
            @for (figure of figures(); track figure.label) {
              <div>
                <dt>{{ figure.label }}</dt>
                <dd>{{ figure.value }}</dd>
                @if (figure.more) {
                  <dd class="cvl-meta">{{ figure.more }}</dd>
                }
              </div>
            }
          </dl>
        </header>
        @if (summary.agents.length === 0) {
          <p cvlEmptyState><cvl-icon name="lucideChartLine" size="24" />No agent activity in this period.</p>
        } @else {
          <cvl-day-chart
            [label]="(metric() === 'cost' ? 'Cost' : 'Tokens') + ' of each day, by agent'"
            [days]="days()"
            [series]="series()"
            [format]="format()"
          />
        }
      </section>
      <div cvlTabs [value]="shown()" (valueChange)="breakdown.set($any($event))">
        <div cvlTabList aria-label="Breakdown" class="mb-3">
          @for (tab of breakdowns(); track tab.value) {
            <button [cvlTab]="tab.value">{{ tab.label }}</button>
          }
        </div>
        <div [cvlTabPanel]="shown()" [attr.aria-busy]="period.isReading()">
          @if (shown() !== 'cloud') {
            <cvl-spend-table [summary]="summary" [metric]="metric()" [by]="$any(shown())" />
          } @else if (charges(); as charges) {
            @if (charges.usage; as usage) {
              <cvl-cloud-charges [usage]="usage" [agents]="summary.agents" />
            } @else {
              <p cvlNote="error">{{ charges.failure }}</p>
            }
          } @else {
            <p role="status" class="text-muted-foreground">Reading…</p>
          }
        </div>
      </div>
    } @else {
      <p class="cvl-meta flex items-center gap-2" role="status"><i class="cvl-spinner"></i>Reading…</p>
    }
  `,
})
export class WorkspaceUsageComponent {
  /** Somebody came to see their plans, and no run here was on one. */
  readonly noPlans = output();

  protected readonly periods = PERIODS;
  protected readonly metrics = METRICS;
  protected readonly period = usagePeriod(inject(EngineService));
  protected readonly metric = signal<Metric>('cost');
  protected readonly breakdown = signal<Breakdown>('agents');

  readonly #summary = this.period.summary;
  protected readonly range = computed(() => rangeLabel(this.#summary()?.days ?? []));
  protected readonly days = computed(() => (this.#summary()?.days ?? []).map(({ date }) => dayLabel(date)));
  protected readonly hero = computed(() => heroFigure(this.#summary()!, this.metric()));
  protected readonly runs = computed(() => runsLine(this.#summary()!, this.metric()));
  protected readonly series = computed(() => agentSeries(this.#summary()!, this.metric()));
  protected readonly format = computed(() => amountFormat(this.metric(), this.series()));
  protected readonly figures = computed((): { label: string; value: string; more?: string }[] => {
    const { usage } = this.#summary()!;
    const hits = percentOf(usage.input, usage.cacheRead);
    return [
      { label: 'Processed tokens', value: formatTokenCount(inputOutputTokens(usage)) },
      {
        label: 'Cached input',
        value: formatTokenCount(usage.cacheRead),
        ...(hits && { more: `${formatPercent(hits)} hit rate` }),
      },
      { label: 'Input', value: formatTokenCount(usage.input) },
      { label: 'Output', value: formatTokenCount(usage.output) },
    ];
  });

  private readonly tabs = viewChildren(Tab);

  /** Only those of the chosen period. */
  protected readonly charges = computed(() => {
    const charges = this.period.charges();
    return charges?.period === this.period.chosen() ? charges : null;
  });
  protected readonly breakdowns = computed(() => {
    const charges = this.period.charges();
    return [
      { value: 'agents', label: 'Agents' },
      { value: 'models', label: 'Models' },
      ...(this.#summary()?.plans.length ? [{ value: 'plans', label: 'On your plans' }] : []),
      ...(charges?.usage || charges?.failure ? [{ value: 'cloud', label: 'Corvelane AI' }] : []),
    ];
  });
  protected readonly shown = computed(() =>
    this.breakdowns().some(({ value }) => value === this.breakdown()) ? this.breakdown() : 'agents',
  );

  constructor() {
    const { settingsFocus } = inject(UiStateService);
    const injector = inject(Injector);
    effect(() => {
      const summary = this.#summary();
      if (settingsFocus() !== 'plans' || !summary) return;
      untracked(() => {
        settingsFocus.set(null);
        if (summary.plans.length === 0) return this.noPlans.emit();
        this.breakdown.set('plans');
        afterNextRender(() => this.#goToPlans(), { injector });
      });
    });
  }

  #goToPlans(): void {
    const tab = this.tabs().find(({ name }) => name() === 'plans')?.host;
    tab?.scrollIntoView();
    tab?.focus({ preventScroll: true });
  }
}
