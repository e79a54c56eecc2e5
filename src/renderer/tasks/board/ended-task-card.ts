import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import type { EndedEntry } from '../../parts/work/lanes.ts';
import { ranOnLabel } from '../../parts/work/ran-on.ts';
import { latestRunIdOf } from '../../parts/work/task-turns.ts';
import { occurrenceStatusLabel } from '../../ui/format/labels.ts';
import { BoardCard } from './board-card.ts';
import { OpenRun } from './card-buttons.ts';

/** A task that is over, or one time that it ran. */
@Component({
  selector: 'cvl-ended-task-card',
  imports: [BoardCard, OpenRun],
  host: { class: 'contents' },
  template: `
    @let task = entry().task;
    @let end = ended();
    <article
      cvlBoardCard
      [agent]="task.agent"
      [name]="task.name"
      [subject]="task.id"
      [run]="end.id"
      [endedAt]="end.at"
      (open)="ui.openTask(task.id)"
    >
      <p class="cvl-meta" [class.text-destructive]="end.status === 'cancelled'">{{ end.line }}</p>
      @if (!archived() && end.run; as run) {
        <footer><cvl-open-run [run]="run" /></footer>
      }
    </article>
  `,
})
export class EndedTaskCard {
  readonly entry = input.required<EndedEntry>();
  readonly archived = input(false, { transform: booleanAttribute });

  protected readonly ui = inject(UiStateService);
  readonly #engine = inject(EngineService);
  protected readonly ended = computed(() => {
    const entry = this.entry();
    if (entry.kind === 'terminal') {
      const { id, status = '' } = entry.task;
      return {
        id,
        status,
        at: new Date(entry.endedAtMs).toISOString(),
        line: occurrenceStatusLabel(status),
        run: null,
      };
    }
    const { id, status, endedAt: at } = entry.occurrence;
    const device = ranOnLabel(entry.occurrence, this.#engine.occurrencesElsewhere());
    const line = [occurrenceStatusLabel(status), device].filter(Boolean).join(' · ');
    return { id, status, at, line, run: latestRunIdOf(entry) };
  });
}
