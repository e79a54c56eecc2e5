import { booleanAttribute, Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { ClockService } from '../../../ui/behaviour/clock.ts';
import { formatTokens } from '../../../ui/format/costs.ts';
import { PathLabelPipe } from '../../../ui/format/path-label-pipe.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { Progress } from '../../../ui/status/progress.ts';
import { CHAT } from '../chat-around.ts';
import { formatClock, hasHeader, ledgerSummary, statusOf, stepIcon } from './ledger-steps.ts';
import type { LedgerStep } from './step-blocks.ts';
import { StepDetail } from './step-detail.ts';
import { toolStepLabel, toolStepTarget } from './tool-steps.ts';

/** What an agent did between two stretches of prose, one row each. */
@Component({
  selector: 'cvl-step-ledger',
  imports: [Icon, PathLabelPipe, Progress, StepDetail],
  host: { class: 'cvl-ledger' },
  template: `
    @if (header(); as header) {
      <button
        class="cvl-ledger-head"
        [attr.aria-expanded]="shown()"
        [attr.aria-disabled]="live() || null"
        (click)="live() || open.set(!open())"
      >
        <span>{{ header.count }} steps</span>
        @for (icon of header.icons; track icon) {
          <cvl-icon [name]="icon" size="14" />
        }
        @if (header.needsReview) {
          <span>· {{ header.needsReview }} to review</span>
        }
        @if (header.failed) {
          <span>· {{ header.failed }} failed</span>
        }
        @if (live()) {
          <i class="cvl-spinner"></i>
        } @else {
          <cvl-icon [name]="shown() ? 'lucideChevronDown' : 'lucideChevronRight'" size="12" />
        }
      </button>
    }
    @if (shown()) {
      @for (row of rows(); track $index) {
        <button
          class="cvl-step"
          [attr.data-status]="row.status"
          [attr.aria-expanded]="opened() === $index"
          (click)="toggle($index)"
        >
          <cvl-icon [name]="row.icon" size="14" />
          <span>{{ row.label }}</span>
          <span class="cvl-step-target">{{ row.target }}</span>
          @switch (row.status) {
            @case ('done') {
              <cvl-icon name="lucideCheck" size="14" />
            }
            @case ('running') {
              <span class="cvl-step-state">{{ elapsed(row.step) }}<i class="cvl-spinner"></i></span>
            }
            @case ('failed') {
              <span class="cvl-step-state"> <cvl-icon class="text-destructive" name="lucideX" size="14" />failed </span>
            }
            @case ('review') {
              <span class="cvl-step-state">
                <cvl-icon class="text-warning" name="lucideShieldAlert" size="14" />review
              </span>
            }
            @case ('applied') {
              <span class="cvl-step-state"><cvl-icon name="lucideCircleCheck" size="14" />applied</span>
            }
            @case ('rejected') {
              <span class="cvl-step-state"><cvl-icon name="lucideCircleX" size="14" />rejected</span>
            }
          }
        </button>
        @if (row.note) {
          <p class="cvl-step-note line-clamp-3">{{ row.note }}</p>
        }
        @if (row.chars) {
          <div class="cvl-step-note">{{ row.chars }} characters so far<cvl-progress /></div>
        }
        @if (row.path) {
          <p class="cvl-step-note">
            <button class="cvl-link" (click)="chat.openPage(row.path)">{{ row.path | pathLabel }}</button>
          </p>
        }
        @if (opened() === $index) {
          <cvl-step-detail [step]="row.step" [failed]="row.status === 'failed'" />
        }
      }
    }
  `,
})
export class StepLedgerComponent {
  readonly steps = input.required<readonly LedgerStep[]>();
  /** The run goes on. */
  readonly live = input(false, { transform: booleanAttribute });

  protected readonly chat = inject(CHAT);
  readonly #clock = inject(ClockService);
  /** Steps that somebody watched stay where they are when the run ends. */
  protected readonly open = linkedSignal<boolean, boolean>({
    source: this.live,
    computation: (live, before) => live || (before?.value ?? false),
  });
  protected readonly opened = signal<number | null>(null);
  protected readonly header = computed(() =>
    hasHeader(this.steps()) ? ledgerSummary(this.steps(), this.chat.reviewOf) : null,
  );
  protected readonly shown = computed(() => this.open() || !hasHeader(this.steps()));
  protected readonly rows = computed(() => this.steps().map((step, place) => this.#rowOf(step, place)));

  #rowOf(step: LedgerStep, place: number) {
    const isLive = this.live() && Boolean(step.live) && (step.kind === 'tool' || place === this.steps().length - 1);
    const status = statusOf(step, isLive, this.chat.reviewOf);
    const row = { step, status, icon: stepIcon(step), note: '', chars: '', path: '' };
    if (step.kind === 'reasoning') {
      return { ...row, label: 'Thinking', target: '', note: isLive ? lastLine(step.text) : '' };
    }
    const { tool, live } = step;
    const isDecided = status === 'applied' || status === 'rejected';
    return {
      ...row,
      label: toolStepLabel(tool, this.chat.connectorNameOf),
      target: toolStepTarget(tool),
      note:
        status === 'failed'
          ? tool.errorText
          : status === 'unreported'
            ? 'Stopped before this step reported back.'
            : status === 'running'
              ? (live?.progress ?? '')
              : '',
      chars: status === 'running' && live?.inputChars ? formatTokens(live.inputChars) : '',
      path: isDecided ? this.chat.reviewPath(tool) : '',
    };
  }

  protected elapsed({ live }: LedgerStep): string {
    return live ? formatClock(this.#clock.second() - live.receivedAt) : '';
  }

  protected toggle(place: number): void {
    this.opened.update((opened) => (opened === place ? null : place));
  }
}

const lastLine = (text: string): string => text.trimEnd().split('\n').at(-1)!.trim();
