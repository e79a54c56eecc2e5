import { booleanAttribute, Component, computed, input, output } from '@angular/core';
import type { ProjectDetail } from '@corvelane/protocol';
import { progressLabel, spendLabel, stateLabel, stateTone } from '../parts/work/project-labels.ts';
import { Button } from '../ui/controls/button.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { IconTile } from '../ui/icons/icon-tile.ts';
import { MENU } from '../ui/overlays/menu.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { Badge } from '../ui/status/badge.ts';

export type ProjectAct = 'pause' | 'resume' | 'settings' | 'delete' | 'close';

/** How a project stands, and what can be done with it. */
@Component({
  selector: 'cvl-project-header',
  imports: [Badge, Button, Icon, IconButton, IconTile, MENU, Tooltip],
  template: `
    @let summary = detail().summary;
    <header class="cvl-project-head">
      <span cvlIconTile data-size="md"><cvl-icon name="lucideTarget" /></span>
      <div class="min-w-0 flex-1">
        <h1 class="truncate">{{ summary.name }}</h1>
        <p>
          <span [cvlBadge]="toneOf(summary.state)">{{ labelOf(summary.state) }}</span>
          <span class="num truncate" cvlTooltipWhenCut [cvlTooltip]="stats()">{{ stats() }}</span>
        </p>
      </div>
      <button
        [cvlIconButton]="paneOpen() ? 'lucideMessageCircle' : 'lucideListChecks'"
        class="cvl-pane-toggle"
        [attr.aria-pressed]="paneOpen()"
        [cvlTooltip]="paneOpen() ? 'Conversation' : 'Definition of done, threads, files and routines'"
        (click)="togglePane.emit()"
      ></button>
      <button cvlButton variant="outline" [disabled]="busy()" (click)="act.emit(paused() ? 'resume' : 'pause')">
        {{ paused() ? 'Resume' : 'Pause' }}
      </button>
      <button
        cvlIconButton="lucideEllipsis"
        cvlTooltip="More actions"
        [cvlMenuTrigger]="menu"
        cvlMenuAlign="end"
      ></button>
      <button cvlIconButton="lucideX" cvlTooltip="Back to projects" (click)="act.emit('close')"></button>
      <ng-template #menu>
        <div cvlMenu>
          <button cvlMenuItem [disabled]="busy()" (chosen)="act.emit('settings')">Project settings…</button>
          <hr />
          <button cvlMenuItem variant="destructive" [disabled]="busy()" (chosen)="act.emit('delete')">
            Delete project
          </button>
        </div>
      </ng-template>
    </header>
    @if (summary.heldUp; as reason) {
      <p class="cvl-project-note"><cvl-icon name="lucideShieldAlert" size="14" />{{ reason }}</p>
    }
    @if (summary.spendStatus === 'unknown') {
      <p class="cvl-project-note">
        <cvl-icon name="lucideInfo" size="14" />This project ran on a model with no published price, so its spend is
        unknown and the monthly cap cannot stop it.
      </p>
    }
  `,
})
export class ProjectHeaderComponent {
  readonly detail = input.required<ProjectDetail>();
  readonly busy = input(false, { transform: booleanAttribute });
  /** Whether the project's parts show, where there is no room for them beside the conversation. */
  readonly paneOpen = input(false, { transform: booleanAttribute });
  readonly act = output<ProjectAct>();
  readonly togglePane = output();

  protected readonly toneOf = stateTone;
  protected readonly labelOf = stateLabel;
  protected readonly paused = computed(() => this.detail().project.status === 'paused');
  protected readonly stats = computed(() => {
    const { doneCount, itemCount, spendUsd, monthlyCapUsd, spendStatus, coordinatorName } = this.detail().summary;
    const spent = `${spendLabel(spendUsd, monthlyCapUsd, spendStatus)} this month`;
    return [progressLabel(doneCount, itemCount), spent, coordinatorName].join(' · ');
  });
}
