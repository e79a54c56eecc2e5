import { Component, inject } from '@angular/core';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { MarkdownMiniComponent } from '../../parts/editor/mini/markdown-mini.ts';
import { FormFileList } from '../../parts/definitions/form-file-list.ts';
import { ScopeFieldComponent } from '../../parts/definitions/scope-field.ts';
import { FirstField } from '../../ui/behaviour/first-field.ts';
import { Field } from '../../ui/controls/field.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { IconTile } from '../../ui/icons/icon-tile.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SaveRowComponent } from '../../ui/layout/save-row.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Note } from '../../ui/status/note.ts';
import { SkillEditing } from './skill-editing.ts';

/** A skill: what it is called, when agents use it, what they then do, and the files that they need for it. */
@Component({
  selector: 'cvl-skill-detail',
  imports: [
    Field,
    FirstField,
    FormFileList,
    Icon,
    IconButton,
    IconTile,
    MarkdownMiniComponent,
    Note,
    PageShell,
    SaveRowComponent,
    ScopeFieldComponent,
    TextInput,
    Tooltip,
  ],
  providers: [SkillEditing],
  template: `
    @let fields = editing.form();
    @let shippedBy = editing.shippedBy();
    <div class="cvl-form-screen">
      <div cvlPageShell>
        <div class="cvl-task-head">
          <header>
            <span cvlIconTile><cvl-icon name="lucideSparkles" size="20" /></span>
            <div>
              <h1>{{ fields.name || 'New skill' }}</h1>
              <p class="cvl-meta font-mono">/{{ fields.key || 'key' }}</p>
            </div>
            @if (editing.saved() && !shippedBy) {
              <button cvlIconButton="lucideTrash2" cvlTooltip="Delete this skill" (click)="editing.remove()"></button>
            }
            <button cvlIconButton="lucideX" edge="end" cvlTooltip="Back to Skills" (click)="editing.close()"></button>
          </header>
        </div>
        @if (shippedBy) {
          <p cvlNote>The plugin “{{ shippedBy }}” ships this skill. Update the plugin to change it.</p>
        }
        <div class="cvl-pair">
          <cvl-field label="Name">
            <input
              cvlInput
              id="skill-name"
              [cvlFirstField]="editing.isNew()"
              placeholder="Meeting notes"
              [readOnly]="shippedBy !== null"
              [value]="fields.name"
              (input)="editing.edit({ name: $any($event.target).value })"
            />
          </cvl-field>
          @if (editing.isNew()) {
            <cvl-field
              label="Key"
              hint="The folder name for this skill, and the /key that runs it. It fills in from the name."
              [error]="fields.key ? editing.keyProblem() : null"
            >
              <input
                cvlInput
                id="skill-key"
                class="font-mono"
                placeholder="meeting-notes"
                spellcheck="false"
                autocapitalize="off"
                [value]="fields.key"
                (input)="editing.edit({ key: $any($event.target).value.trim() })"
              />
            </cvl-field>
          } @else {
            <cvl-field label="Key" hint="Agents attach this skill by its key, so it cannot change.">
              <span class="cvl-locked">
                <input cvlInput id="skill-key" class="font-mono" disabled [value]="fields.key" />
                <cvl-icon name="lucideLock" size="12" />
              </span>
            </cvl-field>
          }
        </div>
        <cvl-field label="Description" hint="Describe when an agent should use this skill.">
          <input
            cvlInput
            id="skill-description"
            placeholder="Turn raw notes or transcripts into structured meeting notes."
            [readOnly]="shippedBy !== null"
            [value]="fields.description"
            (input)="editing.edit({ description: $any($event.target).value })"
          />
        </cvl-field>
        <cvl-form-file-list
          chooserLabel="Add files to this skill"
          [rows]="editing.files()"
          [readOnly]="shippedBy !== null"
          (picked)="editing.add($event)"
          (removed)="editing.removeFile($event)"
          (opened)="ui.open($event)"
        />
        <div class="cvl-field" role="group" aria-label="Instructions" [attr.inert]="shippedBy ? '' : null">
          <span class="font-medium">Instructions</span>
          <cvl-markdown-mini
            placeholder="What the agent must do whenever it uses this skill. Be concrete: structure, tone, what to always include, what never to do."
            [value]="fields.body"
            (valueChange)="editing.edit({ body: $event })"
          />
        </div>
        @if (!shippedBy) {
          <cvl-scope-field
            inputId="skill-scope"
            what="skill"
            [value]="fields.scope"
            [path]="editing.folder()"
            [name]="'/' + fields.key"
            [disabled]="!editing.isNew() && (editing.saving() || editing.dirty() || !editing.saved())"
            (valueChange)="editing.edit({ scope: $event })"
            (moved)="editing.reload()"
          />
        }
      </div>
      @if (!shippedBy) {
        <cvl-save-row
          newNote=""
          [form]="editing"
          [isNew]="editing.isNew()"
          [problem]="editing.problem()"
          [saveLabel]="editing.isNew() ? 'Create skill' : 'Save'"
        />
      }
    </div>
  `,
})
export class SkillDetailComponent {
  protected readonly editing = inject(SkillEditing);
  protected readonly ui = inject(UiStateService);
}
