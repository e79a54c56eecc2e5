import { Component, computed, DestroyRef, inject, signal } from '@angular/core';
import { AccountService } from '../../app/account/account-service.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { AppMenuService } from '../../app/menu/app-menu-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { syncStatusLabel, syncTrouble } from '../../app/sync/sync-status.ts';
import { formatRelativeTime } from '../../ui/format/time.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { MENU } from '../../ui/overlays/menu.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { openSyncActivityLog } from './activity-log.ts';
import { cloudChanges } from './cloud-changes.ts';
import { SyncConnectService } from './sync-connect-service.ts';
import { tellOfAttention } from './tell-of-attention.ts';

/** Each state has a shape of its own, for those who do not see its colour. */
const MARKS: Readonly<Record<string, { icon: string; tone?: string }>> = {
  Local: { icon: 'lucideLaptop' },
  Synced: { icon: 'lucideCloudCheck' },
  'Sync paused': { icon: 'lucidePause' },
  Offline: { icon: 'lucideCloudOff' },
  'Signed out': { icon: 'lucideCircleUser' },
  'Needs attention': { icon: 'lucideCloudAlert', tone: 'text-warning' },
  "Can't connect": { icon: 'lucideCloudOff', tone: 'text-destructive' },
  Refused: { icon: 'lucideCloudAlert', tone: 'text-destructive' },
  'Update needed': { icon: 'lucideDownload', tone: 'text-destructive' },
  'Sync failed': { icon: 'lucideCloudAlert', tone: 'text-destructive' },
};

/** How the folder and the cloud stand, in the status bar, with what can be done about it. */
@Component({
  selector: 'cvl-sync-status',
  imports: [Icon, MENU, Tooltip],
  host: { class: 'contents' },
  template: `
    <button type="button" class="flex items-center gap-1" [cvlTooltip]="tooltip()" [cvlMenuTrigger]="menu">
      @if (mark(); as mark) {
        <cvl-icon size="14" [class]="mark.tone ?? ''" [name]="mark.icon" />
      } @else {
        <i class="cvl-spinner"></i>
      }
      {{ state() }}{{ mayOnlyRead() ? ' · Read only' : '' }}
    </button>
    <ng-template #menu>
      <div cvlMenu>
        @if (state() === 'Update needed') {
          <button cvlMenuItem icon="lucideDownload" (chosen)="app.checkForUpdates()">Check for updates</button>
        }
        @if (state() === 'Signed out') {
          <button cvlMenuItem icon="lucideLogIn" (chosen)="account.signIn()">Sign in</button>
        }
        @if (status()?.workspaceId) {
          @if (status()!.paused) {
            <button cvlMenuItem icon="lucidePlay" (chosen)="changes.cloudResume()">Resume sync</button>
          } @else {
            <button cvlMenuItem icon="lucideRefreshCw" (chosen)="changes.cloudSync()">Sync now</button>
            <button cvlMenuItem icon="lucidePause" (chosen)="changes.cloudPause()">Pause sync</button>
          }
          <button cvlMenuItem icon="lucideHistory" (chosen)="openLog()">Open activity log</button>
          <hr />
        } @else if (connect.syncOffered()) {
          <button cvlMenuItem icon="lucideCloudUpload" (chosen)="connect.startSync()">Sync this workspace…</button>
          <hr />
        }
        <button cvlMenuItem icon="lucideSettings" (chosen)="ui.openSettings('sync')">Sync settings</button>
      </div>
    </ng-template>
  `,
})
export class SyncStatusComponent {
  readonly #engine = inject(EngineService);
  readonly #dialogs = inject(DialogService);
  protected readonly changes = cloudChanges(this.#engine);
  protected readonly connect = inject(SyncConnectService);
  protected readonly account = inject(AccountService);
  protected readonly app = inject(AppMenuService);
  protected readonly ui = inject(UiStateService);

  readonly #online = signal(navigator.onLine);
  protected readonly status = this.#engine.cloudSyncStatus;
  protected readonly mayOnlyRead = this.#engine.mayOnlyRead;
  protected readonly state = computed(() => syncStatusLabel(this.status(), this.#online()));
  /** Nothing while content travels: that turns. */
  protected readonly mark = computed(() => MARKS[this.state()]);
  protected readonly tooltip = computed(() => {
    const status = this.status();
    if (status?.paused) return 'Changes made here wait until you resume sync.';
    const trouble = status && syncTrouble(status, this.account.user()?.id);
    if (trouble) return trouble;
    return status?.syncedAt ? `Last synced ${formatRelativeTime(status.syncedAt)}` : this.state();
  });

  constructor() {
    const gone = new AbortController();
    const listen = (type: 'online' | 'offline'): void =>
      window.addEventListener(type, () => this.#online.set(type === 'online'), { signal: gone.signal });
    listen('online');
    listen('offline');
    const review = (): void => void openSyncActivityLog(this.#dialogs, 'attention');
    const forget = tellOfAttention(this.#engine, inject(ToastService), review);
    inject(DestroyRef).onDestroy(() => {
      gone.abort();
      forget();
    });
  }

  protected openLog(): void {
    void openSyncActivityLog(this.#dialogs);
  }
}
