import { Component, computed, DestroyRef, inject, signal } from '@angular/core';
import { formatBytes } from '@corvelane/protocol/util/amounts';
import type { MachineResources } from '@corvelane/shared/bridge/system';
import { BRIDGE } from '../../app/bridge.ts';
import { turns } from '../../app/engine/connection/reads.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Note } from '../../ui/status/note.ts';
import type { Option } from '../../ui/controls/options.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { Progress } from '../../ui/status/progress.ts';
import { Select } from '../../ui/controls/select.ts';
import { SettingsHeaderComponent } from '../../ui/layout/settings.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { LineChart } from './line-chart.ts';
import { formatCpu, memorySplit, parts, share, type SortBy, together } from './machine-figures.ts';

const ASK_EVERY_MS = 2000;
const KEEP_MS = 5 * 60_000;

const SORTS: readonly Option<SortBy>[] = [
  { value: 'memory', label: 'Memory' },
  { value: 'cpu', label: 'CPU' },
  { value: 'name', label: 'Name' },
];

/** What the application takes of this computer right now, and took in the last minutes. */
@Component({
  selector: 'cvl-machine-resources',
  imports: [IconButton, LineChart, Note, Panel, Progress, Select, SettingsHeaderComponent, Tooltip],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Machine resources">
      <div class="flex items-center gap-2">
        <span class="cvl-meta flex items-center gap-1.5"><i class="size-1.5 rounded-full bg-primary"></i>Live</span>
        <button
          cvlSelect
          class="w-28"
          aria-label="Sort by"
          [options]="sorts"
          [value]="sort()"
          (valueChange)="$event && sort.set($event)"
        ></button>
        <button cvlIconButton="lucideRefreshCw" iconSize="14" cvlTooltip="Refresh" (click)="refresh()"></button>
      </div>
    </cvl-settings-header>
    @if (problem(); as problem) {
      <p cvlNote="error">{{ problem }}</p>
    } @else if (shown(); as shown) {
      <dl class="grid grid-cols-3 gap-x-6 gap-y-4">
        @for (figure of shown.figures; track figure.label) {
          <div>
            <dt class="cvl-meta">{{ figure.label }}</dt>
            <dd class="text-title font-semibold tabular-nums">
              {{ figure.value }} <span class="cvl-meta font-normal">{{ figure.more }}</span>
            </dd>
          </div>
        }
      </dl>
      <div class="my-2 grid gap-2">
        <div class="flex h-1.5 gap-0.5 overflow-hidden rounded-full" aria-hidden="true">
          @for (part of shown.memory; track part.name) {
            <i [class]="part.look" [style.flex-grow]="part.bytes" [style.flex-basis.px]="0"></i>
          }
        </div>
        <p class="cvl-meta flex gap-4">
          @for (part of shown.memory; track part.name) {
            <span class="flex items-center gap-1.5">
              <i class="size-1.5 rounded-full" [class]="part.look"></i>{{ part.name }} {{ bytes(part.bytes) }}
            </span>
          }
        </p>
      </div>
      <div class="grid grid-cols-2 gap-3">
        @for (chart of charts; track chart.title) {
          <section cvlPanel="sm">
            <h2 class="cvl-meta">{{ chart.title }} · last 5 min</h2>
            <p class="mb-2 font-semibold tabular-nums">{{ chart.format(chart.values().at(-1) ?? 0) }}</p>
            <cvl-line-chart
              [style.--line]="chart.colour"
              [label]="chart.title + ' over the last 5 minutes'"
              [values]="chart.values()"
              [format]="chart.format"
            />
          </section>
        }
      </div>
      <div cvlPanel="flush">
        <table class="cvl-table">
          <thead>
            <tr>
              <th>Process</th>
              <th class="end">CPU</th>
              <th class="end">Memory</th>
              <th class="w-40">Memory share</th>
            </tr>
          </thead>
          <tbody>
            @for (row of shown.rows; track row.name; let first = $first) {
              <tr>
                <td [class]="first ? 'font-medium' : 'pl-8!'">{{ row.name }}</td>
                <td class="end">{{ cpu(row.cpu) }}</td>
                <td class="end">{{ bytes(row.memoryBytes) }}</td>
                <td><cvl-progress [value]="row.share" [attr.aria-label]="'Memory share of ' + row.name" /></td>
              </tr>
            }
          </tbody>
        </table>
      </div>
    } @else {
      <p class="cvl-meta flex items-center gap-2" role="status"><i class="cvl-spinner"></i>Reading…</p>
    }
  `,
})
export class MachineResourcesComponent {
  readonly #bridge = inject(BRIDGE);
  readonly #begin = turns();
  readonly #snapshot = signal<MachineResources | null>(null);
  readonly #samples = signal<readonly { at: number; cpu: number; memoryBytes: number }[]>([]);
  protected readonly problem = signal('');
  protected readonly sort = signal<SortBy>('memory');
  protected readonly sorts = SORTS;
  protected readonly bytes = formatBytes;
  protected readonly cpu = formatCpu;
  protected readonly charts = [
    {
      title: 'Corvelane CPU',
      colour: 'var(--cvl-warning)',
      format: formatCpu,
      values: computed(() => this.#samples().map(({ cpu }) => cpu)),
    },
    {
      title: 'Corvelane memory',
      colour: 'var(--cvl-task)',
      format: formatBytes,
      values: computed(() => this.#samples().map(({ memoryBytes }) => memoryBytes)),
    },
  ];

  protected readonly shown = computed(() => {
    const snapshot = this.#snapshot();
    if (!snapshot) return null;
    const { host, processes } = snapshot;
    const app = together('Corvelane app', processes);
    const memory = memorySplit(host, app.memoryBytes);
    return {
      figures: [
        { label: 'Corvelane CPU', value: formatCpu(app.cpu) },
        { label: 'Corvelane memory', value: formatBytes(app.memoryBytes) },
        { label: 'Share of system memory', value: `${share(app.memoryBytes, host.totalBytes)}%` },
        {
          label: 'System memory',
          value: formatBytes(host.totalBytes),
          more: `· ${share(host.usedBytes, host.totalBytes)}%`,
        },
        { label: 'CPU cores', value: String(host.cores) },
        { label: 'Busy processes (1 min average)', value: host.load1?.toFixed(2) ?? 'None' },
      ] as { label: string; value: string; more?: string }[],
      memory: [
        { name: 'Corvelane', bytes: memory.app, look: 'bg-primary' },
        { name: 'Other apps', bytes: memory.other, look: 'bg-muted-foreground' },
        { name: 'Free', bytes: memory.free, look: 'bg-pressed' },
      ],
      rows: [app, ...parts(processes, this.sort())].map((row) => ({
        ...row,
        share: share(row.memoryBytes, app.memoryBytes),
      })),
    };
  });

  constructor() {
    void this.refresh();
    const timer = setInterval(() => void this.refresh(), ASK_EVERY_MS);
    inject(DestroyRef).onDestroy(() => clearInterval(timer));
  }

  protected async refresh(): Promise<void> {
    const isNewest = this.#begin();
    try {
      const snapshot = await this.#bridge.machineResources();
      if (!isNewest()) return;
      const now = { at: Date.now(), ...together('', snapshot.processes) };
      this.#snapshot.set(snapshot);
      this.#samples.update((samples) => [...samples.filter(({ at }) => now.at - at <= KEEP_MS), now]);
      this.problem.set('');
    } catch (error) {
      if (isNewest()) this.problem.set(errorSentence(error));
    }
  }
}
