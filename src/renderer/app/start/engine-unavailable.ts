import { Component, computed, inject } from '@angular/core';
import {
  ENGINE_FAILED,
  HISTORY_MIGRATION_FAILED,
  REPLICA_MIGRATION_FAILED,
  WRITTEN_BY_NEWER_APP,
} from '@corvelane/protocol/ipc/engine-notices';
import { WORKSPACE_MISSING } from '@corvelane/protocol';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { TIMELINE_MARKER } from '../../ui/agents/timeline-marker.ts';
import { CommandRegistry } from '../commands/command-registry.ts';
import { EngineService } from '../engine/engine-service.ts';
import { AppMenuService } from '../menu/app-menu-service.ts';
import { UpdatePillComponent } from '../updates/update-pill.ts';
import { WindowStart } from './window-start.ts';

/** Why the workspace is not open, and the ways on from here. */
@Component({
  selector: 'cvl-engine-unavailable',
  imports: [Button, Icon, TIMELINE_MARKER, UpdatePillComponent],
  host: { class: 'grid h-full place-content-center justify-items-center gap-4 p-8' },
  template: `
    <timeline-marker role="alert" class="text-ui text-foreground">
      <timeline-marker-icon><cvl-icon name="lucideCircleAlert" /></timeline-marker-icon>
      <timeline-marker-content>{{ engine.unavailableSentence() }}</timeline-marker-content>
    </timeline-marker>
    <div class="flex flex-wrap justify-center gap-2">
      @if (folderIsMissing()) {
        <button cvlButton (click)="commands.runById('workspace.switch')">Choose folder</button>
        <button cvlButton variant="outline" [disabled]="start.reopening()" (click)="start.reopenWorkspace()">
          Try again
        </button>
      } @else {
        <button cvlButton [disabled]="start.reopening()" (click)="start.reopenWorkspace()">Reopen workspace</button>
      }
      @if (updateMayHelp()) {
        <button cvlButton variant="outline" (click)="menu.checkForUpdates()">Check for updates</button>
      }
      @if (!folderIsMissing()) {
        <button cvlButton variant="outline" (click)="commands.runById('workspace.switch')">
          Open another workspace…
        </button>
      }
      @if (storeNotUpgraded()) {
        <button cvlButton variant="outline" (click)="menu.reportProblem()">Report a Problem…</button>
      }
      <cvl-update-pill />
    </div>
  `,
})
export class EngineUnavailable {
  protected readonly start = inject(WindowStart);
  protected readonly engine = inject(EngineService);
  protected readonly menu = inject(AppMenuService);
  protected readonly commands = inject(CommandRegistry);
  readonly #failure = computed(() => {
    const notice = this.engine.unavailableNotice();
    return notice?.code === ENGINE_FAILED ? notice.reason : undefined;
  });
  protected readonly folderIsMissing = computed(() => this.#failure() === WORKSPACE_MISSING);
  protected readonly storeNotUpgraded = computed(() =>
    [HISTORY_MIGRATION_FAILED, REPLICA_MIGRATION_FAILED].some((reason) => reason === this.#failure()),
  );
  protected readonly updateMayHelp = computed(
    () => this.storeNotUpgraded() || this.#failure() === WRITTEN_BY_NEWER_APP,
  );
}
