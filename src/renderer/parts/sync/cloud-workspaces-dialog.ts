import { Component, computed, inject, signal } from '@angular/core';
import { type CloudSyncStatus, errorCode, ownEntry } from '@corvelane/protocol';
import type { CloudWorkspace } from '@corvelane/shared/bridge/workspaces';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { cloudOutcomeSentence, cloudRefusalSentence } from '../../app/sync/cloud-refusals.ts';
import { Button } from '../../ui/controls/button.ts';
import { Field } from '../../ui/controls/field.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { SettingsRow } from '../../ui/layout/settings.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { DIALOG, DialogService, injectDialog } from '../../ui/overlays/dialog.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Note } from '../../ui/status/note.ts';
import { takeBack } from './take-back.ts';
import { openUploadPreview } from './upload-preview.ts';

interface Context {
  /** Null when they could not be read. */
  workspaces: CloudWorkspace[] | null;
  /** To open one on this device, or to connect this folder to one. */
  action: 'open' | 'connect';
  suggestedName: string;
  nameRefused: boolean;
}

const REFUSALS: Readonly<Record<string, string>> = {
  signed_out: 'Sign in first, then connect this folder.',
  already_connected: 'This folder already syncs with a cloud workspace.',
};
const refusalSentence = (code: string): string => ownEntry(REFUSALS, code) ?? cloudRefusalSentence(code);
const failureSentence = (error: unknown): string => ownEntry(REFUSALS, errorCode(error) ?? '') ?? errorSentence(error);

const WORDS = {
  open: {
    title: 'Open a cloud workspace',
    purpose: 'Choose the cloud workspace to open. One not yet on this device gets a new folder.',
    go: 'Open',
    going: 'Opening…',
  },
  connect: {
    title: 'Cloud workspaces',
    purpose: 'Connect this folder to one of your cloud workspaces, or create a new one.',
    go: 'Connect',
    going: 'Connecting…',
  },
};
const NEW = 'new';

/** The account's cloud workspaces. */
@Component({
  selector: 'cvl-cloud-workspace-dialog',
  imports: [Badge, Button, DIALOG, Field, IconButton, Note, Panel, SettingsRow, TextInput, Tooltip],
  template: `
    @if (creating()) {
      <h2 cvlDialogTitle>Create new workspace</h2>
      <p class="mb-4">Name the new workspace. This folder connects to it as soon as it is created.</p>
      <cvl-field label="Name">
        <input
          cvlInput
          data-go-on
          autocomplete="off"
          [value]="newName()"
          (input)="newName.set($any($event.target).value)"
          (keydown.enter)="create()"
        />
      </cvl-field>
    } @else {
      <h2 cvlDialogTitle>{{ words.title }}</h2>
      <p class="mb-4">{{ words.purpose }}</p>
      @if (workspaces(); as workspaces) {
        @if (workspaces.length > 0) {
          <ul cvlPanel class="max-h-[50vh] overflow-y-auto">
            @for (workspace of workspaces; track workspace.id) {
              <li cvlSettingsRow>
                <span class="min-w-0 grow">
                  <b class="block truncate font-semibold">{{ workspace.name }}</b>
                  @if (workspace.localPath) {
                    <span class="cvl-hint block truncate" [title]="workspace.localPath">{{ workspace.localPath }}</span>
                  }
                </span>
                <span class="flex items-center gap-2">
                  @if (connects && workspace.role === 'admin') {
                    <button
                      cvlIconButton="lucideTrash2"
                      iconSize="14"
                      [cvlTooltip]="'Delete ' + workspace.name"
                      [disabled]="busy() !== null"
                      (click)="remove(workspace)"
                    ></button>
                  }
                  @if (!connects && workspace.current) {
                    <span cvlBadge>Open now</span>
                  } @else if (!connects && workspace.localPath) {
                    <button
                      cvlButton
                      variant="outline"
                      size="sm"
                      [attr.aria-label]="'Switch to ' + workspace.name"
                      [disabled]="busy() !== null"
                      (click)="switchTo(workspace)"
                    >
                      {{ busy() === workspace.id ? 'Switching…' : 'Switch to' }}
                    </button>
                  } @else if (!workspace.localPath) {
                    <button
                      cvlButton
                      variant="outline"
                      size="sm"
                      [attr.aria-label]="words.go + ' ' + workspace.name"
                      [disabled]="busy() !== null"
                      (click)="choose(workspace)"
                    >
                      {{ busy() === workspace.id ? words.going : words.go }}
                    </button>
                  }
                </span>
              </li>
            }
          </ul>
        } @else {
          <p>You have no cloud workspaces yet.</p>
        }
      } @else {
        <p cvlNote="error">Could not load your cloud workspaces.</p>
      }
    }
    @if (refusal(); as refusal) {
      <p cvlNote="error" class="mt-4">{{ refusal }}</p>
    }
    @if (creating()) {
      <footer cvlPlainFooter>
        <button cvlButton variant="outline" [disabled]="busy() !== null" (click)="showForm(false)">Back</button>
        <button cvlButton [disabled]="!canCreate()" (click)="create()">
          {{ busy() === 'new' ? 'Creating…' : 'Create' }}
        </button>
      </footer>
    } @else if (connects) {
      <footer cvlPlainFooter>
        <button cvlButton variant="outline" [disabled]="busy() !== null" (click)="showForm(true)">
          Create new workspace
        </button>
      </footer>
    }
  `,
})
export class CloudWorkspaceDialogComponent {
  readonly #dialog = injectDialog<Context, CloudSyncStatus>();
  readonly #context = this.#dialog.context;
  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #dialogs = inject(DialogService);
  readonly #confirm = inject(ConfirmService);

  protected readonly connects = this.#context.action === 'connect';
  protected readonly words = WORDS[this.#context.action];
  protected readonly workspaces = signal(this.#context.workspaces);
  protected readonly creating = signal(this.#context.nameRefused);
  protected readonly newName = signal(this.#context.suggestedName);
  protected readonly refusal = signal(this.#context.nameRefused ? refusalSentence('invalid_name') : null);
  /** The workspace that something is done with, or "new". */
  protected readonly busy = signal<string | null>(null);
  protected readonly canCreate = computed(() => this.busy() === null && this.newName().trim() !== '');

  protected showForm(shown: boolean): void {
    this.refusal.set(null);
    this.creating.set(shown);
  }

  protected async create(): Promise<void> {
    if (!this.canCreate()) return;
    const name = this.newName().trim();
    await this.#during(NEW, async () => {
      const created = await this.#bridge.cloud.createWorkspace(name);
      if ('refused' in created) return refusalSentence(created.refused);
      if (await this.#connect(created.workspaceId, name)) return null;
      return takeBack(created.workspaceId, this.#engine, this.#bridge.cloud);
    });
  }

  protected async remove({ id, name }: CloudWorkspace): Promise<void> {
    const body = 'Every device loses access. Files already on this device stay.';
    if (!(await this.#confirm.ask({ title: `Delete ${name}?`, body, confirmLabel: 'Delete' }))) return;
    await this.#during(id, async () => {
      const problem = await this.#bridge.cloud.deleteWorkspace(id);
      if (problem) return cloudOutcomeSentence(problem);
      this.workspaces.update((all) => all && all.filter((workspace) => workspace.id !== id));
      return null;
    });
  }

  protected switchTo({ id, name, localPath }: CloudWorkspace): Promise<void> {
    return this.#during(id, async () => {
      if (!(await this.#bridge.switchWorkspace(localPath!))) return `The folder of ${name} cannot be opened.`;
      this.#dialog.close();
      return null;
    });
  }

  protected choose({ id, name, role }: CloudWorkspace): Promise<void> {
    return this.#during(id, async () => {
      if (this.connects) {
        await this.#connect(id, name, role === 'viewer');
        return null;
      }
      const opened = await this.#bridge.cloud.openWorkspace(id, name);
      if (opened && 'error' in opened) return opened.error;
      if (opened) this.#dialog.close();
      return null;
    });
  }

  /** Whether the folder follows the workspace now; this dialog is then done. */
  async #connect(workspaceId: string, workspaceName: string, mayOnlyRead = false): Promise<boolean> {
    const answer = await openUploadPreview(this.#dialogs, { workspaceId, workspaceName, mayOnlyRead });
    if (!answer || answer === 'pick_existing') return false;
    this.#dialog.close(answer);
    return true;
  }

  /** Does one thing at a time, and shows the sentence that it answers when it did not work. */
  async #during(id: string, work: () => Promise<string | null>): Promise<void> {
    this.busy.set(id);
    this.refusal.set(null);
    try {
      this.refusal.set(await work());
    } catch (error) {
      this.refusal.set(failureSentence(error));
    } finally {
      this.busy.set(null);
    }
  }
}
