/*
 * Joins two lists into one page: the workspace folders known on this device and the workspaces the
 * account has in the cloud. A folder that follows a cloud workspace gets a link with its name and
 * the person's rights, while cloud workspaces without a local path are listed apart. Both lists
 * are read again when the followed workspace changes and after actions that may have altered them.
 * Renaming goes through a shared dialog that shows its own refusals; deleting and opening from the
 * cloud go through one helper that handles the busy state and the refusal shown under the entry.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, effect, inject, resource, signal, untracked } from '@angular/core';
import type { CloudChangeProblem, RecentWorkspace } from '@corvelane/shared/bridge/workspaces';
import { AccountService } from '../../app/account/account-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { switchWorkspace } from '../../app/commands/switch-workspace.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { cloudOutcomeSentence } from '../../app/sync/cloud-refusals.ts';
import { cloudChanges } from '../../parts/sync/cloud-changes.ts';
import { SyncConnectService } from '../../parts/sync/sync-connect-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { SettingsHeaderComponent, SettingsRow } from '../../ui/layout/settings.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Note } from '../../ui/status/note.ts';
import { openRenameWorkspaceDialog } from './rename-workspace-dialog.ts';

/**
 * The keys are the refusal codes that the bridge answers with, and renameFolder() looks them up
 * directly, so a new code needs a sentence here.
 */
const FOLDER_RENAME_REFUSALS = {
  name_taken: 'A folder with this name already exists there.',
  unsafe_name: 'This name cannot be used for a folder.',
  failed: 'The folder could not be renamed.',
};

/** A cloud workspace, as the folder that follows it or the account names it. */
interface CloudLink {
  /**
   * Identifies the entry on the page, not the workspace: a refusal is shown where this key
   * matches. For a folder it is made of id and path, for a cloud-only entry it is the id alone.
   */
  key: string;
  id: string;
  name: string;
  /**
   * Decides whether the cloud buttons for renaming and deleting are shown at all.
   */
  admin: boolean;
}

/** The folders of this device, and what the account has in the cloud. */
@Component({
  selector: 'cvl-workspaces-settings',
  imports: [Badge, Button, Icon, NgTemplateOutlet, Note, Panel, SettingsHeaderComponent, SettingsRow],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header
      title="Workspaces"
      description="Each workspace is a folder on this device. Syncing adds a copy in the cloud."
    >
      <button cvlButton variant="outline" (click)="addWorkspace()">Add workspace…</button>
    </cvl-settings-header>
    @for (folder of folders(); track folder.path) {
      <section cvlPanel>
        <header class="flex items-center gap-2">
          <h2 class="min-w-0 grow truncate font-semibold">{{ folder.name }}</h2>
          @if (folder.current) {
            <span cvlBadge="accent">Open now</span>
          } @else {
            <button cvlButton variant="outline" [attr.aria-label]="'Open ' + folder.name" (click)="open(folder)">
              Open
            </button>
          }
        </header>
        <p class="cvl-hint font-mono wrap-anywhere">{{ folder.path }}</p>
        <p class="my-1 flex flex-wrap gap-2">
          <button
            cvlButton
            variant="ghost"
            size="sm"
            edge="start"
            [attr.aria-label]="'Rename ' + folder.name"
            (click)="renameFolder(folder)"
          >
            Rename
          </button>
          <button
            cvlButton
            variant="ghost"
            size="sm"
            [attr.aria-label]="'Reveal in Finder: ' + folder.name"
            (click)="reveal(folder)"
          >
            Reveal in Finder
          </button>
          @if (!folder.current) {
            <button
              cvlButton
              variant="ghost"
              size="sm"
              [attr.aria-label]="'Remove from list: ' + folder.name"
              (click)="removeFromList(folder)"
            >
              Remove from list
            </button>
          }
        </p>
        <div class="flex flex-wrap items-center gap-2 border-t border-border pt-2">
          @if (folder.link; as link) {
            <span class="flex min-w-0 grow items-center gap-2 text-muted-foreground">
              <cvl-icon name="lucideCloud" size="14" /><span class="truncate">{{
                link.missing ? link.name + " is not in your account's cloud." : 'Synced with ' + link.name
              }}</span>
            </span>
            <ng-container
              [ngTemplateOutlet]="inCloud"
              [ngTemplateOutletContext]="{ link, renaming: 'Rename in cloud', deletable: !folder.current }"
            />
            @if (folder.current) {
              <button
                cvlButton
                variant="ghost"
                size="sm"
                [attr.aria-label]="'Disconnect ' + folder.name"
                (click)="disconnect(link)"
              >
                Disconnect
              </button>
            }
          } @else {
            <span class="flex grow items-center gap-2 text-muted-foreground">
              <cvl-icon name="lucideLaptop" size="14" />Only on this device.
            </span>
            @if (folder.current) {
              <button cvlButton variant="outline" size="sm" [disabled]="connect.busy()" (click)="connect.startSync()">
                Sync this workspace…
              </button>
            }
          }
        </div>
        @if (folder.link && refused()?.key === folder.link.key) {
          <p cvlNote="error" class="mt-2">{{ refused()!.sentence }}</p>
        }
      </section>
    }
    @if (cloud.error()) {
      <p cvlNote="error">Could not load your cloud workspaces.</p>
    }
    @if (cloudOnly().length > 0) {
      <section class="mt-3">
        <h2 class="mb-2 font-semibold">In the cloud, not on this device</h2>
        <ul cvlPanel>
          @for (workspace of cloudOnly(); track workspace.key) {
            <li cvlSettingsRow class="flex-wrap">
              <b class="min-w-0 grow truncate">{{ workspace.name }}</b>
              <span class="flex flex-wrap gap-2">
                <ng-container
                  [ngTemplateOutlet]="inCloud"
                  [ngTemplateOutletContext]="{ link: workspace, renaming: 'Rename', deletable: true }"
                />
                <button
                  cvlButton
                  variant="outline"
                  size="sm"
                  [attr.aria-label]="'Open on this device: ' + workspace.name"
                  [disabled]="busy() === workspace.id"
                  (click)="openFromCloud(workspace)"
                >
                  Open on this device…
                </button>
              </span>
              @if (refused()?.key === workspace.key) {
                <span cvlNote="error" class="basis-full">{{ refused()!.sentence }}</span>
              }
            </li>
          }
        </ul>
      </section>
    }
    <ng-template #inCloud let-link="link" let-renaming="renaming" let-deletable="deletable">
      @if (link.admin) {
        <button
          cvlButton
          variant="ghost"
          size="sm"
          [attr.aria-label]="'Rename in cloud: ' + link.name"
          [disabled]="busy() === link.id"
          (click)="renameCloud(link)"
        >
          {{ renaming }}
        </button>
        @if (deletable) {
          <button
            cvlButton
            variant="ghost"
            size="sm"
            [attr.aria-label]="'Delete from cloud: ' + link.name"
            [disabled]="busy() === link.id"
            (click)="deleteCloud(link)"
          >
            Delete from cloud
          </button>
        }
      }
    </ng-template>
  `,
})
export class WorkspacesSettingsComponent {
  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #user = inject(AccountService).user;
  readonly #confirm = inject(ConfirmService);
  readonly #dialogs = inject(DialogService);
  readonly #toast = inject(ToastService);
  protected readonly connect = inject(SyncConnectService);

  /**
   * Filled by #reload() alone; empty until the first answer.
   */
  readonly #device = signal<readonly RecentWorkspace[]>([]);
  protected readonly cloud = resource({
    // Without a user this is undefined, and the loader does not run. Another account signing in
    // changes the id and loads its list.
    params: () => this.#user()?.id,
    loader: async () => {
      const workspaces = await this.#bridge.cloud.workspaces();
      // Hands the fresh list to the engine without waiting, so a slow or failed adoption does not
      // hold up the page or turn a good list into an error.
      inBackground('Taking over the name of the cloud workspace', this.#engine.adoptCloudName(workspaces));
      return workspaces;
    },
  });
  /**
   * Checks hasValue() because value() throws after a failed load. The folders of this device are
   * therefore still listed when the cloud cannot be reached, with the error shown below them.
   */
  readonly #inCloud = computed(() => (this.cloud.hasValue() ? this.cloud.value() : []));

  protected readonly folders = computed(() =>
    this.#device().map((folder) => {
      const { cloud: followed, path } = folder;
      // A folder that follows nothing has no link, and the template then says 'Only on this
      // device.'
      if (!followed) return { ...folder, link: null };
      // Finds nothing while the list is loading, after it failed, or when the account lacks this
      // workspace; the fields below have to cope with all three.
      const listed = this.#inCloud().find(({ id }) => id === followed.id);
      const link = {
        key: `${followed.id} ${path}`,
        id: followed.id,
        name: listed?.name ?? followed.name,
        admin: listed?.role === 'admin',
        missing: this.cloud.hasValue() && !listed,
      };
      return { ...folder, link };
    }),
  );
  protected readonly cloudOnly = computed((): CloudLink[] =>
    this.#inCloud()
      .filter(({ localPath }) => localPath === null)
      .map(({ id, name, role }) => ({ key: id, id, name, admin: role === 'admin' })),
  );
  /** The cloud workspace that something is done with. */
  protected readonly busy = signal<string | null>(null);
  /**
   * Holds one refusal at a time for the whole page, matched by key, so a new one replaces that of
   * another entry.
   */
  protected readonly refused = signal<{ key: string; sentence: string } | null>(null);

  constructor() {
    // Narrows the sync status to the id. A computed notifies only when its value differs, so
    // changes in the rest of the status do not cause the lists to be read again.
    const followed = computed(() => this.#engine.cloudSyncStatus()?.workspaceId ?? null);
    effect(() => {
      // Read only to make the effect depend on it. The effect also runs once at the start, which
      // is what loads the folders for the first time.
      followed();
      // Signals read inside #reload() must not become dependencies, or the effect could be set off
      // by the very state it refreshes.
      untracked(() => inBackground('Reading the workspaces', this.#reload()));
    });
  }

  async #reload(): Promise<void> {
    // Starts the reload and does not wait for it, so the cloud list may still be on its way when
    // this method is done. The previous list stays visible meanwhile.
    this.cloud.reload();
    this.#device.set(await this.#bridge.recentWorkspaces());
  }

  protected async addWorkspace(): Promise<void> {
    const path = await this.#bridge.pickWorkspaceFolder();
    // Null means that no folder was picked. A picked one is opened just like a folder from the
    // list.
    if (path !== null) await this.open({ path });
  }

  /** The application starts again on the folder. */
  protected async open({ path }: Pick<RecentWorkspace, 'path'>): Promise<void> {
    // Reading the lists matters only if the switch did not happen, for instance to drop a folder
    // that is no longer reported.
    if (!(await switchWorkspace(this.#bridge, this.#toast, path))) await this.#reload();
  }

  protected async renameFolder({ path, name, current }: RecentWorkspace): Promise<void> {
    const renamed = await openRenameWorkspaceDialog(this.#dialogs, {
      title: `Rename ${name}`,
      description: `This renames its folder on this device.${current ? ' The app restarts in the renamed folder.' : ''}`,
      name,
      save: async (to) => {
        const answer = await this.#bridge.renameWorkspace(path, to);
        // Only an answer with 'refused' keeps the dialog open; anything else, including no answer,
        // counts as renamed.
        return answer && 'refused' in answer ? FOLDER_RENAME_REFUSALS[answer.refused] : null;
      },
    });
    if (renamed) await this.#reload();
  }

  protected reveal({ path }: RecentWorkspace): Promise<void> {
    return this.#bridge.revealWorkspace(path);
  }

  protected async removeFromList({ path, name }: RecentWorkspace): Promise<void> {
    // The list is read again in either case, so it shows what the bridge really holds even after a
    // failure.
    if (!(await this.#bridge.removeWorkspace(path))) this.#toast.error(`“${name}” could not be removed from the list.`);
    await this.#reload();
  }

  protected async disconnect({ name }: CloudLink): Promise<void> {
    // No reload here: when the engine reports a different followed workspace, the effect in the
    // constructor reads the lists again.
    if (await this.connect.confirmDisconnect(name)) await cloudChanges(this.#engine).cloudDisconnect();
  }

  protected async renameCloud({ id, name }: CloudLink): Promise<void> {
    const renamed = await openRenameWorkspaceDialog(this.#dialogs, {
      title: `Rename ${name} in the cloud`,
      description: 'Folders on your devices keep their names.',
      name,
      save: async (to) => {
        const problem = await this.#bridge.cloud.renameWorkspace(id, to);
        // A null problem passes through && unchanged, and null is what the dialog takes for
        // success; any other problem becomes its sentence.
        return problem && cloudOutcomeSentence(problem);
      },
    });
    if (renamed) await this.#reload();
  }

  protected async deleteCloud(link: CloudLink): Promise<void> {
    const confirmed = await this.#confirm.ask({
      title: `Delete ${link.name} from the cloud?`,
      body: 'Every device loses access. Files already on this device stay.',
      confirmLabel: 'Delete',
    });
    // Asked before #onCloud() begins, so the entry is not marked busy while the question is open
    // and a refusal shown earlier survives a 'no'.
    if (!confirmed) return;
    const said = (problem: CloudChangeProblem | null): string | null => problem && cloudOutcomeSentence(problem);
    // After a refusal there is nothing new to read, and the sentence under the entry is the whole
    // outcome.
    if (await this.#onCloud(link, async () => said(await this.#bridge.cloud.deleteWorkspace(link.id)))) {
      await this.#reload();
    }
  }

  protected async openFromCloud(link: CloudLink): Promise<void> {
    await this.#onCloud(link, async () => {
      const opened = await this.#bridge.cloud.openWorkspace(link.id, link.name);
      // Only an answer with an error counts as a refusal; no answer at all leaves the entry
      // without a message.
      return opened && 'error' in opened ? opened.error : null;
    });
  }

  /** Whether it worked; the sentence that says why not stands under the workspace. */
  async #onCloud({ id, key }: CloudLink, change: () => Promise<string | null>): Promise<boolean> {
    // Taken away before the attempt, so an old sentence cannot be mistaken for the outcome of this
    // one.
    this.refused.set(null);
    // Set by id and not by key: every entry for the same cloud workspace has its buttons disabled,
    // while the refusal stays with the one that was clicked.
    this.busy.set(id);
    try {
      const sentence = await change();
      if (sentence) this.refused.set({ key, sentence });
      return sentence === null;
    } finally {
      // Also runs when the change throws, so the buttons come back; the error itself goes on to
      // the caller.
      this.busy.set(null);
    }
  }
}
