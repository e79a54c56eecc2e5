import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { liveRead } from '../../app/engine/live-read.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { Button } from '../../ui/controls/button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { CardActivate } from '../../ui/layout/list.ts';
import { Badge } from '../../ui/status/badge.ts';
import { CloudMarkComponent } from './cloud-mark.ts';
import type { OccurrenceCard } from './lanes.ts';
import { TaskVerdictService } from './task-verdicts.ts';
import { latestRunIdOf, TURN_LABELS, turnKindOf } from './task-turns.ts';

/** What one run of a task asks of the person, and the means to settle it. */
@Component({
  selector: 'cvl-task-turn-card',
  imports: [AgentAvatarComponent, Badge, Button, CardActivate, CloudMarkComponent, Icon, TextInput],
  template: `
    @let id = card().occurrence.id;
    <article
      cvlCardActivate
      class="cvl-task-card"
      [class.cvl-card]="!plain()"
      [attr.tabindex]="plain() ? null : 0"
      [attr.aria-label]="card().task.name"
      [attr.data-follow]="plain() ? null : id + ' ' + card().task.id"
      [attr.data-tone]="kind() === 'failed' ? 'failed' : null"
      (activate)="open()"
      (click)="plain() || open()"
    >
      <header>
        @if (!plain()) {
          @if (card().task.agent; as agent) {
            <cvl-agent-avatar [agent]="engine.avatarFor(agent)" aria-hidden="true" />
          } @else {
            <span class="cvl-avatar" data-kind="person"><cvl-icon name="lucideUser" size="12" /></span>
          }
        }
        <span class="cvl-end">
          <cvl-cloud-mark [subject]="card().task.id" />
          <span [cvlBadge]="kind() === 'failed' ? 'warning' : 'accent'">
            <cvl-icon [name]="kind() === 'failed' ? 'lucideCircleX' : 'lucideCircleHelp'" size="12" />{{ label() }}
          </span>
        </span>
        {{ plain() ? step()?.name : card().task.name }}
      </header>
      @if (step(); as step) {
        @if (!plain()) {
          <p class="cvl-meta">{{ step.name }}</p>
        }
        @if (kind() === 'manual' && step.prompt) {
          <p class="line-clamp-6 whitespace-pre-wrap select-text">{{ step.prompt }}</p>
        }
      }
      @if (kind() === 'failed' && card().occurrence.note; as note) {
        <p class="text-destructive select-text">{{ note }}</p>
      }
      @if (kind() === 'review' && !card().ranOn) {
        <textarea
          cvlInput
          rows="1"
          placeholder="What needs to change?"
          aria-label="What needs to change?"
          [value]="verdicts.draftFor(id)"
          (click)="$event.stopPropagation()"
          (input)="verdicts.setDraft(id, $any($event.target).value)"
        ></textarea>
      }
      <footer (click)="$event.stopPropagation()">
        @if (runId(); as run) {
          <button cvlButton variant="ghost" size="sm" edge="start" (click)="ui.openRun(run)">Open chat</button>
        }
        @if (card().ranOn; as ranOn) {
          <span class="cvl-meta">{{ ranOn }}</span>
        } @else {
          @let busy = verdicts.isVerdicting(id);
          <span class="cvl-decide">
            @switch (kind()) {
              @case ('manual') {
                <button cvlButton variant="outline" size="sm" [disabled]="busy" (click)="verdicts.tickManualStep(id)">
                  Mark done
                </button>
              }
              @case ('failed') {
                <button cvlButton variant="ghost" size="sm" [disabled]="busy" (click)="verdicts.cancelOccurrence(id)">
                  Cancel
                </button>
                <button cvlButton variant="outline" size="sm" [disabled]="busy" (click)="verdicts.retryOccurrence(id)">
                  Retry
                </button>
              }
              @case ('question') {}
              @default {
                <button cvlButton variant="ghost" size="sm" [disabled]="busy" (click)="verdicts.stop(id)">Stop</button>
                @if (kind() === 'review') {
                  <button
                    cvlButton
                    variant="outline"
                    size="sm"
                    [disabled]="busy || !verdicts.draftFor(id).trim()"
                    (click)="verdicts.requestChanges(id)"
                  >
                    Request changes
                  </button>
                }
                <button cvlButton size="sm" [disabled]="busy" (click)="verdicts.approve(id)">Approve</button>
              }
            }
          </span>
        }
      </footer>
    </article>
  `,
})
export class TaskTurnCardComponent {
  readonly card = input.required<OccurrenceCard>();
  /** For a place that names the task already. */
  readonly plain = input(false, { transform: booleanAttribute });

  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  protected readonly verdicts = inject(TaskVerdictService);
  protected readonly kind = computed(() => turnKindOf(this.card()));
  protected readonly label = computed(() => TURN_LABELS[this.kind()]);
  readonly #subtask = computed(() => this.card().step?.subtaskId);
  /** Which of its steps waits, where it has several. */
  protected readonly step = liveRead(async () => {
    const id = this.#subtask();
    return id === undefined ? undefined : (await this.engine.getTask(id)).task;
  });
  protected readonly runId = computed(() => latestRunIdOf(this.card()));

  protected open(): void {
    void this.ui.openTask(this.card().task.id);
  }
}
