import { Component, computed, inject } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { counted } from '../../ui/format/counted.ts';
import { isPersonalPath } from '../../ui/format/files.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { Badge } from '../../ui/status/badge.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { type SkillImportContext, SkillImportDialogComponent } from './skill-import-dialog.ts';
import { SKILLS_DIRECTORY_NAME, suggestedBeside } from './suggested-skills.ts';

/** Every skill with the number of agents that use it, and some that are worth having. */
@Component({
  selector: 'cvl-team-skills',
  imports: [Badge, Button, EmptyState, Icon, Panel],
  host: { class: 'cvl-team-part' },
  template: `
    <div class="cvl-list-toolbar">
      <p class="cvl-list-count">
        <b>{{ rows().length - personalCount() }}</b> shared · <b>{{ personalCount() }}</b> personal
      </p>
      <span class="flex gap-2">
        <button cvlButton variant="outline" (click)="importSkill()">
          <cvl-icon name="lucideDownload" size="14" />Import
        </button>
        <button cvlButton (click)="ui.openSkill(null)"><cvl-icon name="lucidePlus" size="14" />New skill</button>
      </span>
    </div>
    @if (rows().length) {
      <ul class="cvl-skill-rows">
        @for (row of rows(); track row.skill.key) {
          <li>
            <button class="cvl-two-lines" (click)="ui.openSkill(row.skill.key)">
              <cvl-icon name="lucideSparkles" size="14" />
              <span>
                <span>
                  <b>{{ row.skill.name }}</b> <code>/{{ row.skill.key }}</code>
                  @if (row.isPersonal) {
                    <span cvlBadge>Personal</span>
                  }
                </span>
                <span class="cvl-meta">{{ row.skill.description || 'No description yet.' }}</span>
              </span>
              <span class="cvl-meta">{{ row.usedBy }}</span>
            </button>
          </li>
        }
      </ul>
    } @else {
      <div cvlEmptyState class="h-50">
        <cvl-icon name="lucideSparkles" />
        No skills yet. Add one below, import one, or create one of your own. Type / in chat to use one.
      </div>
    }
    @if (suggested().length) {
      <section class="cvl-more-skills" aria-labelledby="more-skills">
        <h2 id="more-skills">Add from {{ directory }}</h2>
        <ul>
          @for (skill of suggested(); track skill.key) {
            <li cvlPanel="sm">
              <button class="cvl-opener" (click)="importSkill({ source: skill.source, name: skill.key })">
                {{ skill.key }}
              </button>
              <code>{{ skill.repository }}</code>
              <p class="cvl-meta">{{ skill.description }}</p>
            </li>
          }
        </ul>
      </section>
    }
  `,
})
export class TeamSkillsComponent {
  protected readonly ui = inject(UiStateService);
  readonly #engine = inject(EngineService);
  readonly #dialogs = inject(DialogService);
  protected readonly directory = SKILLS_DIRECTORY_NAME;

  protected readonly rows = computed(() => {
    const uses = new Map<string, number>();
    for (const { skills = [] } of this.#engine.personas()) {
      for (const key of new Set(skills)) uses.set(key, (uses.get(key) ?? 0) + 1);
    }
    return this.#engine.skills().map((skill) => ({
      skill,
      isPersonal: isPersonalPath(skill.path),
      usedBy: usedByLabel(uses.get(skill.key) ?? 0),
    }));
  });
  protected readonly personalCount = computed(() => this.rows().filter(({ isPersonal }) => isPersonal).length);
  protected readonly suggested = computed(() => suggestedBeside(this.#engine.skills()));

  protected async importSkill(context?: SkillImportContext): Promise<void> {
    await this.#dialogs.open<number, SkillImportContext | undefined>(SkillImportDialogComponent, {
      size: 'md',
      closeButton: false,
      context,
    });
  }
}

const usedByLabel = (agents: number): string => (agents === 0 ? 'Unused' : counted(agents, 'agent'));
