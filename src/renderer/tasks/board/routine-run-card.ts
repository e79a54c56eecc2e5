import { Component, computed, inject, input } from '@angular/core';
import type { AgentRun } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { runStatusLabel } from '../../ui/format/labels.ts';
import { BoardCard } from './board-card.ts';
import { OpenRun, StopRun } from './card-buttons.ts';

/** One turn of an agent that its own routine, or an event, began. */
@Component({
  selector: 'cvl-routine-run-card',
  imports: [BoardCard, OpenRun, StopRun],
  host: { class: 'contents' },
  template: `
    <article
      cvlBoardCard
      [agent]="run().agentId"
      [run]="run().id"
      [name]="engine.agentName(run().agentId)"
      [busy]="lane() === 'running'"
      [endedAt]="run().endedAt ?? run().startedAt"
      (open)="ui.openRun(run().id)"
    >
      @if (lane() === 'running') {
        <p class="cvl-meta">Routine</p>
      } @else {
        <p class="cvl-meta" [class.text-destructive]="statusIsError()">{{ status() }}</p>
      }
      @if (lane() !== 'archive') {
        <footer>
          <cvl-open-run [run]="run().id" />
          @if (lane() === 'running') {
            <cvl-stop-run [run]="run().id" />
          }
        </footer>
      }
    </article>
  `,
})
export class RoutineRunCardComponent {
  readonly run = input.required<AgentRun>();
  readonly lane = input.required<'running' | 'turn' | 'done' | 'archive'>();

  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  protected readonly status = computed(() => {
    const label = runStatusLabel(this.run().status);
    return this.lane() === 'turn' ? label : `Routine · ${label}`;
  });
  protected readonly statusIsError = computed(
    () => this.lane() === 'turn' || (this.lane() === 'done' && this.run().status === 'cancelled'),
  );
}
