import { Component, inject } from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { inBackground } from '../app/engine/connection/reads.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { ScheduleComponent } from '../parts/work/calendar/schedule.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { TeamSkillsComponent } from './skills/skills-tab.ts';

/** The agents of the workspace, what they do by themselves, and the skills that they share. */
@Component({
  selector: 'cvl-team',
  imports: [PageShell, ScheduleComponent, TeamSkillsComponent],
  template: `
    <h1 class="sr-only">Team</h1>
    @switch (ui.teamTab()) {
      @case ('schedule') {
        <cvl-schedule />
      }
      @case ('skills') {
        <div cvlPageShell class="cvl-work"><cvl-team-skills /></div>
      }
    }
  `,
})
export class TeamComponent {
  protected readonly ui = inject(UiStateService);

  constructor() {
    inBackground('Reading the skills', inject(EngineService).refreshSkills());
  }
}
