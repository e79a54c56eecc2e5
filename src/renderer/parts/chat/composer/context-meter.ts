/*
 * Draws a ring that shows how much of the context window the next turn would take, with a popover
 * that tells the numbers and can have earlier messages summarized. Everything shown is derived
 * from the view's context report; until there is one, the button is disabled. A report from an
 * external program that names no window has a count but no percentage, so the ring is dashed and
 * the bar is left out. Summarizing goes through the engine, and its progress is read back from the
 * view.
 */
import { Component, computed, inject } from '@angular/core';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { Button } from '../../../ui/controls/button.ts';
import { formatTokensCompact } from '../../../ui/format/costs.ts';
import { modelLabel } from '../../../ui/format/model-labels.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { Popover } from '../../../ui/overlays/popover.ts';
import { Progress } from '../../../ui/status/progress.ts';
import { ToastService } from '../../../ui/overlays/toast.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import { CHAT } from '../chat-around.ts';
import { contextFill, contextLine, isMeasured } from './context-fill.ts';

/** How full the model's context window is, and a way to make room in it. */
@Component({
  selector: 'cvl-context-meter',
  imports: [Button, Icon, Popover, Progress, Tooltip],
  template: `
    <button
      cvlButton
      variant="ghost"
      size="icon"
      cvlTooltip="Context window"
      [attr.aria-label]="label()"
      [disabled]="!report()"
      [cvlPopover]="menu"
      cvlPopoverLabel="Context window"
      cvlPopoverAlign="end"
    >
      @if (view.compacting()) {
        <i class="cvl-spinner"></i>
      } @else {
        <svg class="cvl-context-ring" [class.cvl-tight]="tight()" viewBox="0 0 36 36" aria-hidden="true">
          <circle cx="18" cy="18" r="15.9155" [attr.stroke-dasharray]="measured() || !report() ? null : '3 4'" />
          @if (measured() && percent()) {
            <circle class="value" cx="18" cy="18" r="15.9155" [attr.stroke-dasharray]="percent() + ' 100'" />
          }
        </svg>
      }
    </button>
    <ng-template #menu>
      @if (report(); as report) {
        <div class="grid gap-2">
          <div class="flex">
            <b class="grow">Context window</b>
            @if (measured()) {
              <span>{{ percent() }}%</span>
            }
          </div>
          @if (measured()) {
            <cvl-progress [class.cvl-tight]="tight()" [value]="percent()" />
          }
          <span class="cvl-hint">{{ line() }}</span>
          @if (!report.external) {
            <hr class="border-line" />
            <span class="cvl-hint">The earlier messages are summarized automatically as this fills.</span>
            <button cvlButton variant="outline" [disabled]="cannotCompact()" (click)="compact()">
              <cvl-icon name="lucideScissors" size="14" />
              {{ view.compacting() ? 'Summarizing…' : 'Summarize earlier messages' }}
            </button>
          }
        </div>
      }
    </ng-template>
  `,
})
export class ContextMeter {
  protected readonly view = inject(CHAT).view;
  readonly #engine = inject(EngineService);
  readonly #toast = inject(ToastService);

  protected readonly report = this.view.context;
  protected readonly measured = computed(() => isMeasured(this.report()));
  /**
   * A whole number from 0 to 100, since the share is capped at 1: 50,000 used of 200,000 gives 25.
   * The ring's radius of 15.9155 makes its circumference about 100, so this number is also the
   * length of the arc. Less than half a percent rounds to 0 and draws no arc.
   */
  protected readonly percent = computed(() => Math.round(contextFill(this.report()) * 100));
  /**
   * Begins exactly at the report's `soft` mark, not above it. A report that cannot be measured is
   * never tight, whatever its count.
   */
  protected readonly tight = computed(() => {
    const report = this.report();
    return report !== null && this.measured() && report.used >= report.soft;
  });
  protected readonly label = computed(() => {
    const report = this.report();
    // Without a known window a percentage would always read 0, so the count of tokens is told
    // instead.
    return report && !this.measured()
      ? `Context window, ${formatTokensCompact(report.used)} used`
      : `Context window ${this.percent()}% full`;
  });
  protected readonly line = computed(() => {
    const report = this.report();
    return report && contextLine(report, modelLabel(report.modelRef, this.#engine.modelCatalog()));
  });
  /** A digest while a question is open would bury it. */
  protected readonly cannotCompact = computed(
    () => this.view.compacting() || this.view.busy() || this.view.questions().length > 0,
  );

  protected async compact(): Promise<void> {
    // The button is disabled in this state too, but a second click can come before that is drawn.
    if (this.view.compacting()) return;
    try {
      await this.#engine.compactThread(this.view.threadId());
    } catch (error) {
      console.warn('The conversation could not be summarized', error);
      // The person gets a plain sentence, while the error itself goes only to the console.
      this.#toast.error('Could not summarize the earlier messages. Try again in a moment.');
    }
  }
}
