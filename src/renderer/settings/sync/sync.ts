import { Component, computed, inject, resource, signal } from '@angular/core';
import type { CloudSyncStatus, SyncSelection } from '@corvelane/protocol';
import { AccountService } from '../../app/account/account-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { counted } from '../../ui/format/counted.ts';
import { syncTrouble } from '../../app/sync/sync-status.ts';
import { openSyncActivityLog } from '../../parts/sync/activity-log.ts';
import { cloudChanges } from '../../parts/sync/cloud-changes.ts';
import { PersonalSyncService } from '../../parts/sync/personal-sync-service.ts';
import { SyncConnectService } from '../../parts/sync/sync-connect-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { formatRelativeTime } from '../../ui/format/time.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsRow, SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { Note } from '../../ui/status/note.ts';
import { type ExcludedFolders, ExcludedFoldersDialogComponent } from './excluded-folders-dialog.ts';

const SYNC_FILE_KINDS = [
  { key: 'images', label: 'Sync images' },
  { key: 'audio', label: 'Sync audio' },
  { key: 'videos', label: 'Sync videos' },
  { key: 'pdfs', label: 'Sync PDFs' },
] as const;

/** How this folder, and the person's own, follow the cloud. */
@Component({
  selector: 'cvl-sync-settings',
  imports: [Button, Icon, IconButton, Note, SettingsHeaderComponent, SettingsRow, SettingsSectionComponent, Switch],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Sync" />
    <cvl-settings-section title="Personal folder" [description]="personalSentence()">
      <span sectionActions class="flex gap-2">
        @if (personalAddable()) {
          <button cvlButton [disabled]="addingPersonal()" (click)="addPersonal()">Add to account</button>
        }
        <button cvlButton variant="outline" (click)="openPersonal()">Reveal in Finder</button>
      </span>
    </cvl-settings-section>
    @if (status(); as status) {
      @if (status.workspaceId === null) {
        <cvl-settings-section [title]="engine.workspaceName()" description="Only on this device.">
          <button sectionActions cvlButton [disabled]="connect.busy()" (click)="connect.startSync()">
            Sync this workspace
          </button>
          @if (hasExisting()) {
            <button cvlButton variant="ghost" edge="start" class="text-primary" (click)="connect.connectExisting()">
              Connect to an existing cloud workspace…
            </button>
          }
        </cvl-settings-section>
      } @else {
        <cvl-settings-section [title]="status.workspaceName ?? 'Cloud workspace'" [description]="lastSynced(status)">
          <span sectionActions class="flex gap-2">
            <button cvlButton variant="ghost" [disabled]="busy()" (click)="disconnect(status.workspaceName)">
              Disconnect
            </button>
            <button cvlButton variant="outline" [disabled]="busy() || status.paused" (click)="act(changes.cloudSync)">
              {{ busy() ? 'Syncing…' : 'Sync now' }}
            </button>
          </span>
          @if (trouble(); as trouble) {
            <p cvlNote="error" class="mb-3">{{ trouble }}</p>
          }
          <div cvlSettingsRow>
            <span>
              Sync status
              <span class="cvl-hint block">{{
                status.paused
                  ? 'Paused on this device. Changes made here wait until you resume.'
                  : 'Running on this device.'
              }}</span>
            </span>
            <button
              cvlButton
              variant="outline"
              [disabled]="busy()"
              (click)="act(status.paused ? changes.cloudResume : changes.cloudPause)"
            >
              {{ status.paused ? 'Resume' : 'Pause' }}
            </button>
          </div>
          <div cvlSettingsRow>
            <span>
              Sync activity
              <span class="cvl-hint flex flex-wrap gap-x-1">
                <span role="status">{{ waiting(status) }}</span>
                @if (status.attention > 0) {
                  <button class="cvl-link" (click)="activityLog('attention')">
                    {{ status.attention === 1 ? '1 item needs' : status.attention + ' items need' }} attention.
                  </button>
                }
              </span>
            </span>
            <button cvlButton variant="outline" (click)="activityLog()">Activity log</button>
          </div>
        </cvl-settings-section>
        <cvl-settings-section
          title="Selective sync"
          description="Excluded folders and file types stay in the cloud and on your other devices."
        >
          <div cvlSettingsRow>
            <span>
              Excluded folders
              @if (status.selection.excludedFolders.length > 0) {
                <span class="cvl-chips mt-2" role="list">
                  @for (folder of status.selection.excludedFolders; track folder) {
                    <span class="cvl-chip" role="listitem">
                      <cvl-icon name="lucideFolder" size="12" />{{ folder }}
                      <button
                        cvlIconButton="lucideX"
                        small
                        iconSize="12"
                        [attr.aria-label]="'Include ' + folder"
                        [disabled]="busy()"
                        (click)="include(status.selection, folder)"
                      ></button>
                    </span>
                  }
                </span>
              }
            </span>
            <button cvlButton variant="outline" [disabled]="busy()" (click)="manageExcluded(status.selection)">
              Manage
            </button>
          </div>
          @for (kind of kinds; track kind.key) {
            <label cvlSettingsRow>
              {{ kind.label }}
              <input
                type="checkbox"
                cvlSwitch
                [checked]="status.selection[kind.key]"
                [disabled]="busy()"
                (change)="setKind(status.selection, kind.key, $any($event.target).checked)"
              />
            </label>
          }
        </cvl-settings-section>
      }
    }
  `,
})
export class SyncSettingsComponent {
  protected readonly engine = inject(EngineService);
  protected readonly connect = inject(SyncConnectService);
  protected readonly changes = cloudChanges(this.engine);
  readonly #user = inject(AccountService).user;
  readonly #bridge = inject(BRIDGE);
  readonly #personal = inject(PersonalSyncService);
  readonly #dialogs = inject(DialogService);

  protected readonly status = this.engine.cloudSyncStatus;
  /** Whether the account has lost the workspace that the folder follows. */
  readonly #isGone = resource({
    params: () => {
      const status = this.status();
      const isOurs = status?.userId === this.#user()?.id;
      return status?.failure === 'refused' && isOurs ? (status.workspaceId ?? undefined) : undefined;
    },
    loader: async ({ params: followed }) => !(await this.#bridge.cloud.workspaces()).some(({ id }) => id === followed),
  });
  protected readonly trouble = computed(() => {
    const status = this.status();
    if (this.#isGone.hasValue() && this.#isGone.value()) {
      return 'This workspace was deleted from the cloud, or is no longer shared with you. Your files stay in this folder. Disconnect it, and sync it anew if you like.';
    }
    return status && syncTrouble(status, this.#user()?.id);
  });
  protected readonly busy = signal(false);
  protected readonly kinds = SYNC_FILE_KINDS;

  readonly #existing = resource({
    // A workspace that the folder has just left is among them again.
    params: () => `${this.#user()?.id} ${this.status()?.workspaceId}`,
    loader: () => this.connect.connectable(),
  });
  protected readonly hasExisting = computed(() => this.#existing.hasValue() && this.#existing.value().length > 0);

  protected readonly personalSentence = computed(() => {
    const purpose = 'Your own agents, skills and connectors, in every workspace you open.';
    const personal = this.engine.personalFolderStatus();
    if (!personal) return purpose;
    if (personal.workspaceId) return `${purpose} Synced with your account.`;
    return this.#user() ? purpose : `${purpose} Sign in to keep them on your other devices too.`;
  });

  protected readonly personalAddable = computed(
    () => this.#user() !== null && this.engine.personalFolderStatus()?.workspaceId === null,
  );
  protected readonly addingPersonal = signal(false);

  constructor() {
    inBackground('Reading the state of sync', this.engine.cloudStatus());
    // Its sentence says less while it is not known.
    this.engine.personalStatus().catch(() => {});
  }

  protected openPersonal(): Promise<void> {
    return this.#bridge.personalFolder.open();
  }

  protected async addPersonal(): Promise<void> {
    this.addingPersonal.set(true);
    await this.#personal.add().finally(() => this.addingPersonal.set(false));
  }

  protected lastSynced({ syncedAt }: CloudSyncStatus): string {
    return syncedAt ? `Last synced ${formatRelativeTime(syncedAt)}.` : 'Not synced yet.';
  }

  protected waiting({ pending }: CloudSyncStatus): string {
    return pending > 0 ? `${counted(pending, 'change')} waiting to upload.` : 'Nothing waiting to upload.';
  }

  protected async activityLog(view?: 'attention'): Promise<void> {
    await openSyncActivityLog(this.#dialogs, view);
    await this.engine.cloudStatus();
  }

  protected async disconnect(name: string | null): Promise<void> {
    if (await this.connect.confirmDisconnect(name)) await this.act(this.changes.cloudDisconnect);
  }

  protected async manageExcluded(selection: SyncSelection): Promise<void> {
    const context = { folders: await this.changes.cloudFolders(), excluded: selection.excludedFolders };
    const excludedFolders = await this.#dialogs.open<string[], ExcludedFolders>(ExcludedFoldersDialogComponent, {
      closeButton: false,
      context,
    });
    if (excludedFolders) await this.select({ ...selection, excludedFolders });
  }

  protected include(selection: SyncSelection, folder: string): Promise<void> {
    return this.select({ ...selection, excludedFolders: selection.excludedFolders.filter((one) => one !== folder) });
  }

  protected setKind(
    selection: SyncSelection,
    key: (typeof SYNC_FILE_KINDS)[number]['key'],
    on: boolean,
  ): Promise<void> {
    return this.select({ ...selection, [key]: on });
  }

  protected select(selection: SyncSelection): Promise<void> {
    return this.act(() => this.changes.cloudSelect(selection));
  }

  /** One change at a time; the engine answers each with the new state. */
  protected async act(change: () => Promise<unknown>): Promise<void> {
    this.busy.set(true);
    try {
      await change();
    } finally {
      this.busy.set(false);
    }
  }
}
