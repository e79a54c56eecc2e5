import { Component, inject } from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { inBackground } from '../app/engine/connection/reads.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { ScheduleComponent } from '../parts/work/calendar/schedule.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { TeamAgentsComponent } from './agents/agents-tab.ts';
import { TeamRoutinesComponent } from './routines/routines-tab.ts';
import { TeamSkillsComponent } from './skills/skills-tab.ts';

/** The agents of the workspace, what they do by themselves, and the skills that they share. */
@Component({
  selector: 'cvl-team',
  imports: [PageShell, ScheduleComponent, TeamAgentsComponent, TeamRoutinesComponent, TeamSkillsComponent],
  template: `
    <h1 class="sr-only">Team</h1>
    @switch (ui.teamTab()) {
      @case ('schedule') {
        <cvl-schedule />
      }
      @case ('agents') {
        <div cvlPageShell class="cvl-work"><cvl-team-agents /></div>
      }
      @case ('routines') {
        <div cvlPageShell class="cvl-work"><cvl-team-routines /></div>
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
