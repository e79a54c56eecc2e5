/*
 * Lets a person choose where attachments are saved and what becomes of deleted files. The settings
 * service holds the values: the template reads its signals and passes each pick or keystroke
 * straight to its setters, so nothing is buffered here and there is no save step. Separately, the
 * signed-in user and the synced workspace determine a role, and that role decides whether the
 * controls are disabled.
 */
import { Component, computed, inject, resource } from '@angular/core';
import type { FileSettings } from '@corvelane/protocol';
import { AccountService } from '../../app/account/account-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { RadioChoices } from '../../ui/controls/choices.ts';
import { Field } from '../../ui/controls/field.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsSectionComponent } from '../../ui/layout/settings.ts';

/**
 * Tying the id to the setting's own type means that an id the protocol does not know fails to
 * compile, and that a picked value fits the setter it is handed to.
 */
interface Choices<Id> {
  id: Id;
  label: string;
  hint: string;
}

const LOCATIONS: readonly Choices<FileSettings['attachmentLocation']>[] = [
  {
    id: 'subfolder',
    label: 'In a subfolder beside the page',
    hint: 'The page and its images move together. The default.',
  },
  { id: 'same', label: 'In the same folder as the page', hint: 'No extra folders.' },
  { id: 'folder', label: 'In one folder for the whole workspace', hint: 'Everything in one place.' },
  { id: 'root', label: 'In the workspace root', hint: 'What Obsidian does by default.' },
];
const DELETIONS: readonly Choices<FileSettings['deleteBehaviour']>[] = [
  { id: 'trash', label: 'Move to the app trash', hint: 'Recoverable from Trash. The default.' },
  {
    id: 'permanent',
    label: 'Delete permanently',
    hint: 'Gone at once. Pages can still be restored from their history.',
  },
];

/** Holds for everyone who shares the workspace, so only its admins may change it. */
@Component({
  selector: 'cvl-files-settings',
  imports: [Field, RadioChoices, SettingsHeaderComponent, SettingsSectionComponent, TextInput],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header
      title="Files and links"
      [description]="
        locked()
          ? 'Only an admin of this workspace can change these.'
          : 'Where attachments are saved, and what happens to deleted files.'
      "
    />
    <cvl-settings-section
      title="Attachments"
      description="Links stay relative to the page, so the markdown works in Obsidian, on GitHub and in any editor."
    >
      <cvl-radio-choices
        label="Where attachments are saved"
        [options]="locations"
        [value]="settings.attachmentLocation()"
        [disabled]="locked()"
        (picked)="settings.setAttachmentLocation($event)"
      />
      @if (pathLabel(); as label) {
        <cvl-field class="mt-3" [label]="label">
          <input
            cvlInput
            [value]="settings.attachmentPath()"
            [disabled]="locked()"
            (input)="settings.setAttachmentPath($any($event.target).value)"
          />
        </cvl-field>
      }
    </cvl-settings-section>
    <cvl-settings-section title="Deleted files">
      <cvl-radio-choices
        label="What happens to a deleted file"
        [options]="deletions"
        [value]="settings.deleteBehaviour()"
        [disabled]="locked()"
        (picked)="settings.setDeleteBehaviour($event)"
      />
    </cvl-settings-section>
  `,
})
export class FilesSettings {
  protected readonly settings = inject(SettingsService);
  readonly #user = inject(AccountService).user;
  readonly #engine = inject(EngineService);
  readonly #cloud = inject(BRIDGE).cloud;
  protected readonly locations = LOCATIONS;
  protected readonly deletions = DELETIONS;
  /**
   * Names the path field and also decides whether it exists: null for 'same' and 'root' hides it,
   * as those need no path. Both other locations edit the same attachmentPath, read as a subfolder
   * name for 'subfolder' and as a folder path for 'folder'.
   */
  protected readonly pathLabel = computed(() => {
    const location = this.settings.attachmentLocation();
    if (location === 'subfolder') return 'Subfolder name';
    return location === 'folder' ? 'Folder path' : null;
  });

  /**
   * Loads again whenever the user id or the workspace id changes, since a role belongs to that
   * pair.
   */
  readonly #role = resource({
    params: () => {
      const [userId, workspaceId] = [this.#user()?.id, this.#engine.cloudSyncStatus()?.workspaceId];
      // Undefined params keep the loader from running, so without a signed-in user or a synced
      // workspace there is no role and the controls stay open.
      return userId && workspaceId ? { userId, workspaceId } : undefined;
    },
    loader: async ({ params }) => {
      const workspaces = await this.#cloud.workspaces();
      // Null means that the account's list does not contain this workspace; for the lock that
      // counts the same as a role that is not known yet.
      return workspaces.find(({ id }) => id === params.workspaceId)?.role ?? null;
    },
  });
  /** Not while the role is unknown: the engine refuses what is not allowed. */
  protected readonly locked = computed(() => {
    // hasValue() comes first because reading value() of a resource whose loader failed throws,
    // which would break the template instead of leaving the controls usable.
    const role = this.#role.hasValue() ? this.#role.value() : null;
    return role !== null && role !== 'admin';
  });
}
