import { Component, computed, inject, input } from '@angular/core';
import type { ProjectDetail } from '@corvelane/protocol';
import { cronToHuman } from '@corvelane/protocol/util/schedule-words';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { triggerSentence } from '../../app/schedules/event-triggers.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';

/** What keeps the project going by itself. */
@Component({
  selector: 'cvl-project-routines-tab',
  imports: [Icon, Panel, Tooltip],
  host: { class: 'cvl-project-part' },
  template: `
    <section>
      <header>
        <h2 class="flex-1">Routines</h2>
        <span class="cvl-meta num">{{ detail().routines.length }}</span>
      </header>
      @if (detail().routines.length) {
        <div cvlPanel="flush">
          @for (routine of detail().routines; track routine.taskId) {
            <button
              class="cvl-item cvl-project-row"
              [cvlTooltip]="routine.schedule ? words(routine.schedule) : null"
              (click)="ui.openTask(routine.taskId)"
            >
              <cvl-icon name="lucideRepeat" size="14" />
              <span class="cvl-label">{{ routine.name }}</span>
              <code class="cvl-meta">{{ routine.schedule }}</code>
            </button>
          }
        </div>
      } @else {
        <p class="cvl-meta">No schedules yet. Ask the coordinator to put part of the work on a schedule.</p>
      }
    </section>
    @if (wakes().length) {
      <section>
        <header><h2>Wakes when</h2></header>
        <ul class="cvl-wakes">
          @for (sentence of wakes(); track sentence) {
            <li><cvl-icon name="lucideClock" size="14" />{{ sentence }}</li>
          }
        </ul>
      </section>
    }
  `,
})
export class ProjectRoutinesTabComponent {
  readonly detail = input.required<ProjectDetail>();
  protected readonly ui = inject(UiStateService);
  protected readonly words = cronToHuman;
  protected readonly wakes = computed(() => (this.detail().project.on ?? []).map(triggerSentence));
}
