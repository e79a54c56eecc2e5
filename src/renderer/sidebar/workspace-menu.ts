import { Component, computed, inject, signal } from '@angular/core';
import type { RecentWorkspace } from '@corvelane/shared/bridge/workspaces';
import { AccountService } from '../app/account/account-service.ts';
import { BRIDGE } from '../app/bridge.ts';
import { switchWorkspace } from '../app/commands/switch-workspace.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { attempt } from '../app/errors/attempt.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { Icon } from '../ui/icons/icon.ts';
import { MENU } from '../ui/overlays/menu.ts';
import { SIDEBAR } from '../ui/layout/sidebar.ts';
import { ToastService } from '../ui/overlays/toast.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { CLOUD_OFFERS } from '../app/sync/cloud-offers.ts';

/** Names the open workspace, and leads to the others of this device. */
@Component({
  selector: 'cvl-workspace-menu',
  imports: [Icon, MENU, SIDEBAR, Tooltip],
  template: `
    <button
      cvlSidebarRow
      type="button"
      cvlTooltip="Workspaces"
      [cvlMenuTrigger]="menu"
      (cvlMenuOpened)="loadWorkspaces()"
    >
      <b class="truncate">{{ engine.workspaceName() }}</b>
      <cvl-icon name="lucideChevronDown" size="12" />
    </button>
    <ng-template #menu>
      <div cvlMenu>
        <header class="px-2 py-1">
          <b>{{ engine.workspaceName() }}</b>
          @if (current(); as here) {
            <p class="wrap-anywhere text-meta text-muted-foreground">{{ here.path }}</p>
          }
        </header>
        @if (cloud.syncOffered()) {
          <button cvlMenuItem (chosen)="cloud.startSync()">Sync this workspace…</button>
        }
        <hr />
        <div cvlMenuGroup="On this device" quiet>
          @for (workspace of workspaces(); track workspace.path) {
            <button cvlMenuRadio [checked]="workspace.current" (chosen)="switchWorkspace(workspace)">
              <span class="flex items-center gap-2">
                <span class="truncate">{{ workspace.name }}</span>
                @if (workspace.cloud; as followed) {
                  <cvl-icon
                    class="text-muted-foreground"
                    role="img"
                    aria-hidden="false"
                    [attr.aria-label]="'Synced with ' + followed.name"
                    name="lucideCloud"
                    size="14"
                  />
                }
              </span>
            </button>
          }
        </div>
        <button cvlMenuItem class="text-primary" (chosen)="openOtherWorkspace()">Add another workspace…</button>
        <button cvlMenuItem (chosen)="ui.openSettings('workspaces')">Manage workspaces…</button>
        @if (account.user() && cloud.openFromCloud; as openFromCloud) {
          <button cvlMenuItem (chosen)="openFromCloud()">Open from cloud…</button>
        }
      </div>
    </ng-template>
  `,
})
export class WorkspaceMenuComponent {
  protected readonly engine = inject(EngineService);
  protected readonly account = inject(AccountService);
  protected readonly cloud = inject(CLOUD_OFFERS);
  protected readonly ui = inject(UiStateService);
  readonly #bridge = inject(BRIDGE);
  readonly #toast = inject(ToastService);

  protected readonly workspaces = signal<readonly RecentWorkspace[]>([]);
  protected readonly current = computed(() => this.workspaces().find(({ current }) => current));

  protected async loadWorkspaces(): Promise<void> {
    await attempt({ told: this.#toast }, async () => {
      this.workspaces.set(await this.#bridge.recentWorkspaces());
    });
  }

  /** The application starts again on the chosen folder. */
  protected async switchWorkspace({ path, current }: RecentWorkspace): Promise<void> {
    if (!current) await this.#switchTo(path);
  }

  protected async openOtherWorkspace(): Promise<void> {
    const path = await this.#bridge.pickWorkspaceFolder();
    if (path !== null) await this.#switchTo(path);
  }

  async #switchTo(path: string): Promise<void> {
    if (!(await switchWorkspace(this.#bridge, this.#toast, path))) await this.loadWorkspaces();
  }
}
