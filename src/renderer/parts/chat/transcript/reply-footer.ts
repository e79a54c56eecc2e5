import { Component, computed, input, output } from '@angular/core';
import type { AgentRun } from '@corvelane/protocol';
import { CopyButton } from '../../../ui/controls/copy-button.ts';
import { IconButton } from '../../../ui/controls/icon-button.ts';
import { PathLabelPipe } from '../../../ui/format/path-label-pipe.ts';
import { ClockLabelPipe, ClockTitlePipe } from '../../../ui/format/time-pipes.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { Popover } from '../../../ui/overlays/popover.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import { InputBreakdownComponent } from './input-breakdown.ts';
import { costTrigger, figureRows, type RunWord, splitModel } from './run-figures.ts';

const WORDS: Readonly<Record<RunWord, { word: string; icon: string; tone: string }>> = {
  done: { word: 'Done', icon: 'lucideCircleCheck', tone: 'text-primary' },
  stopped: { word: 'Stopped', icon: 'lucideSquare', tone: '' },
  proposed: { word: 'Proposed', icon: 'lucideShieldAlert', tone: 'text-warning' },
  asked: { word: 'Waiting for you', icon: 'lucideCircleHelp', tone: 'text-warning' },
  silent: { word: 'No answer', icon: 'lucideCircleHelp', tone: 'text-warning' },
  failed: { word: 'Failed', icon: 'lucideCircleX', tone: 'text-destructive' },
};

/** How a run ended, on which model, and what it took. */
@Component({
  selector: 'cvl-reply-footer',
  imports: [
    ClockLabelPipe,
    ClockTitlePipe,
    CopyButton,
    Icon,
    IconButton,
    InputBreakdownComponent,
    PathLabelPipe,
    Popover,
    Tooltip,
  ],
  host: { class: 'cvl-reply-foot' },
  template: `
    <div>
      <cvl-icon [name]="status().icon" [class]="status().tone" size="14" />
      <span class="cvl-label">{{ line() }}</span>
      @if (trigger(); as trigger) {
        <button [cvlPopover]="figures" cvlPopoverLabel="What this reply took" cvlPopoverAlign="end">
          {{ trigger }}<cvl-icon name="lucideChevronDown" size="12" />
        </button>
      }
    </div>
    <div>
      <span class="grow"></span>
      <button
        #copy="cvlCopyButton"
        [cvlIconButton]="copy.copied() ? 'lucideCheck' : 'lucideCopy'"
        small
        iconSize="12"
        cvlTooltip="Copy reply"
        [cvlCopyButton]="copyText()"
      ></button>
      @if (at(); as at) {
        <span [cvlTooltip]="at | clockTitle">{{ at | clockLabel }}</span>
      }
    </div>
    <ng-template #figures>
      <div class="grid gap-3">
        <dl class="cvl-figures">
          @for (row of rows(); track row.label) {
            <dt>{{ row.label }}</dt>
            <dd>
              @if (row.strong) {
                <b>{{ row.value }}</b>
              } @else {
                {{ row.value }}
              }
            </dd>
            @if (row.under) {
              <dd class="cvl-hint">{{ row.under }}</dd>
            }
          }
        </dl>
        @if (run().touchedPages.length) {
          <div class="grid justify-items-start">
            <b>Pages touched</b>
            @for (page of run().touchedPages; track page) {
              <button class="cvl-link max-w-full truncate" (click)="openPage.emit(page)">{{ page | pathLabel }}</button>
            }
          </div>
        }
        @if (run().sources?.length) {
          <div class="grid">
            <b>Read from</b>
            @for (source of run().sources; track source) {
              <span class="truncate">{{ source ? (source | pathLabel) : 'the top of the workspace' }}</span>
            }
          </div>
        }
        @if (run().inputBreakdown; as breakdown) {
          <cvl-input-breakdown [breakdown]="breakdown" [billedInput]="run().usage?.input ?? breakdown.input" />
        }
      </div>
    </ng-template>
  `,
})
export class ReplyFooterComponent {
  readonly run = input.required<AgentRun>();
  readonly word = input<RunWord>('done');
  readonly modelLabel = input('');
  /** The model asked for, when another one had to do. */
  readonly modelWantedLabel = input('');
  readonly at = input<string>();
  readonly copyText = input('');
  readonly openPage = output<string>();

  protected readonly status = computed(() => WORDS[this.word()]);
  protected readonly line = computed(() => {
    const wanted = this.modelWantedLabel();
    const parts = [
      this.status().word,
      splitModel(this.run(), this.modelLabel()).name,
      wanted && `${wanted} was not available`,
      this.run().ranOn === 'cloud' && 'cloud',
    ];
    return parts.filter(Boolean).join(' · ');
  });
  protected readonly trigger = computed(() => costTrigger(this.run()));
  protected readonly rows = computed(() => figureRows(this.run(), this.modelLabel()));
}
