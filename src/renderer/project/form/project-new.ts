/*
 * Shows one form for two jobs: beginning a project, with name, folder and uploads, or changing the
 * settings of an existing one, where those three are left out. Each field writes a partial change
 * into the editing service, and the screen reads the form back from there, so it keeps no copy of
 * its own. The input that names the project is passed on to that service by an effect. Context
 * pages and the goal can also come from a page picker, whose answer is awaited before the form is
 * read and changed.
 */
import { Component, computed, effect, inject, input } from '@angular/core';
import type { ProjectDetail } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { AgentPickerComponent } from '../../parts/chat/composer/agent-picker.ts';
import { stripFrontmatter } from '../../parts/editor/media/embed-widget.ts';
import { MarkdownMiniComponent } from '../../parts/editor/mini/markdown-mini.ts';
import {
  type FormFiles,
  TaskAttachmentEditorComponent,
  withoutFile,
  withUploads,
} from '../../parts/work/attachment-editor.ts';
import { EventTriggersComponent } from '../../parts/work/event-triggers.ts';
import { FirstField } from '../../ui/behaviour/first-field.ts';
import { Button } from '../../ui/controls/button.ts';
import { Combobox } from '../../ui/controls/combobox.ts';
import { Field } from '../../ui/controls/field.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { IconTile } from '../../ui/icons/icon-tile.ts';
import { COLLAPSIBLE } from '../../ui/layout/collapsible.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { SaveRowComponent } from '../../ui/layout/save-row.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Badge } from '../../ui/status/badge.ts';
import { pageBasename } from '@corvelane/protocol/util/names';
import { PagePickerComponent, type PagePickerContext } from './page-picker.ts';
import { ProjectEditing } from './project-editing.ts';
import { defaultFolder, projectNameProblem } from './project-form.ts';

/**
 * This text only explains the rules in a tooltip. The check itself is `isSafeFileName`, reached
 * through `projectNameProblem`, so a change to the rules there has to be repeated here by hand.
 * The doubled backslash shows as a single one.
 */
const FOLDER_NAME_RULES =
  'Folder names cannot contain / \\ : * ? " < > |, contain [[ or ]], start or end with a dot or space, contain runs of spaces, use reserved names like CON, or be longer than a folder name allows.';

/** Begins a project, or changes what is wanted of one. */
@Component({
  selector: 'cvl-project-new',
  imports: [
    AgentPickerComponent,
    Badge,
    Button,
    COLLAPSIBLE,
    Combobox,
    EventTriggersComponent,
    Field,
    FirstField,
    Icon,
    IconButton,
    IconTile,
    MarkdownMiniComponent,
    PageShell,
    Panel,
    SaveRowComponent,
    TaskAttachmentEditorComponent,
    TextInput,
    Tooltip,
  ],
  providers: [ProjectEditing],
  host: { class: 'cvl-form-screen' },
  template: `
    @let form = editing.form();
    <div cvlPageShell [attr.inert]="editing.saving() ? '' : null">
      <div class="cvl-task-head">
        <header>
          <span cvlIconTile><cvl-icon name="lucideTarget" size="20" /></span>
          <div>
            <h1>{{ creating() ? 'New project' : form.name }}</h1>
            <p class="cvl-facts-line">
              <span cvlBadge>{{ creating() ? 'Not created yet' : 'Project settings' }}</span>
            </p>
          </div>
          <button
            cvlIconButton="lucideX"
            edge="end"
            [cvlTooltip]="creating() ? 'Back to projects' : 'Back to the project'"
            (click)="close()"
          ></button>
        </header>
      </div>
      @if (creating()) {
        <div class="cvl-field">
          <div class="flex items-center gap-0.5">
            <label class="font-medium" for="project-name">Name</label>
            <button
              cvlIconButton="lucideInfo"
              small
              iconSize="12"
              aria-label="What a project name may contain"
              [cvlTooltip]="folderNameRules"
            ></button>
          </div>
          <input
            cvlInput
            id="project-name"
            [cvlFirstField]="creating()"
            placeholder="Name this project"
            aria-describedby="project-name-problem"
            [attr.aria-invalid]="titleProblem() ? 'true' : null"
            [value]="form.name"
            (input)="editing.edit({ name: $any($event.target).value })"
          />
          <span class="cvl-hint" data-tone="error" id="project-name-problem">{{ titleProblem() }}</span>
        </div>
      }
      <section class="cvl-form-part" role="group" aria-labelledby="project-goal">
        <header>
          <h2 class="flex-1 font-medium" id="project-goal">
            Goal <span class="font-normal text-muted-foreground">(optional)</span>
          </h2>
          <button cvlButton variant="ghost" size="sm" edge="end" (click)="loadGoal()">Load from page…</button>
        </header>
        <cvl-markdown-mini
          placeholder="What you want done, and what a good result looks like."
          [value]="form.goal"
          (valueChange)="editing.edit({ goal: $event })"
        />
      </section>
      <section class="cvl-form-part" role="group" aria-labelledby="project-context">
        <header>
          <h2 class="flex-1 font-medium" id="project-context">
            Context <span class="font-normal text-muted-foreground">(optional)</span>
          </h2>
          <button cvlButton variant="ghost" size="sm" edge="end" (click)="addContext()">Add page…</button>
        </header>
        <p class="cvl-meta">
          Pages the coordinator and every thread read first.
          @if (creating()) {
            Files you add are copied into the project's folder.
          }
        </p>
        <cvl-task-attachment-editor
          sourcesStay
          emptyNote="No pages or files yet."
          [files]="files()"
          [takesUploads]="creating()"
          (picked)="setFiles(withUploads(files(), $event))"
          (removed)="setFiles(withoutFile(files(), $event))"
        />
      </section>
      <section cvlCollapsible>
        <button cvlCollapsibleTrigger class="font-semibold">
          <cvl-icon name="lucideChevronRight" size="12" />Advanced
        </button>
        <div cvlCollapsibleContent>
          <div class="mt-4 grid grid-cols-1 gap-6">
            @if (creating()) {
              <cvl-field
                label="Folder"
                hint="Where the project's files live. A folder that already has files in it becomes the project's."
              >
                <input
                  cvlInput
                  id="project-folder"
                  cvlComboboxLabel="Folders"
                  cvlComboboxEmpty="Creates a new folder"
                  [cvlCombobox]="folders()"
                  [placeholder]="newFolder()"
                  [value]="form.folder"
                  (input)="editing.edit({ folder: $any($event.target).value })"
                />
              </cvl-field>
            }
            <div class="cvl-field">
              <span class="font-medium">Coordinator</span>
              <cvl-agent-picker [value]="form.coordinator" (valueChange)="editing.edit({ coordinator: $event })" />
            </div>
            <div class="cvl-form-part">
              <div class="cvl-pair">
                <cvl-field label="Monthly cap (USD)">
                  <input
                    cvlInput
                    id="project-cap"
                    type="number"
                    min="0"
                    step="1"
                    [value]="form.monthlyCap"
                    (input)="editing.edit({ monthlyCap: $any($event.target).value })"
                  />
                </cvl-field>
                <cvl-field label="Stuck after (threads)">
                  <input
                    cvlInput
                    id="project-stuck"
                    type="number"
                    min="1"
                    step="1"
                    [value]="form.stuck"
                    (input)="editing.edit({ stuck: $any($event.target).value })"
                  />
                </cvl-field>
              </div>
              <p class="cvl-meta">
                At the cap nothing more runs until you raise it. After that many threads in a row that tick nothing, the
                coordinator asks you before starting another.
              </p>
            </div>
            <div cvlPanel="sm" class="cvl-form-part">
              <cvl-event-triggers label="Wake when" [value]="form.on" (valueChange)="editing.edit({ on: $event })" />
              <p class="cvl-meta">
                Optional. The coordinator reads what happened and decides whether the project has more to do.
              </p>
            </div>
          </div>
        </div>
      </section>
      <p class="cvl-meta">
        The coordinator and its threads write inside this project's folder without asking. Anything outside it waits for
        review as usual.
      </p>
    </div>
    <cvl-save-row
      newNote="Nothing is created yet. Create project makes the folder and starts the coordinator."
      [form]="editing"
      [isNew]="creating()"
      [problem]="titleProblem() ? null : editing.problem()"
      [saveLabel]="creating() ? 'Create project' : 'Save'"
      [savingLabel]="creating() ? 'Creating…' : 'Saving…'"
    />
  `,
})
export class ProjectNewComponent {
  /** The project whose settings are changed; null to begin one. */
  readonly existing = input<ProjectDetail | null>(null);

  /**
   * Provided by this component itself, so each form screen has its own edits service, `saving`
   * flag and registration with the unsaved changes guard, and they end together with the screen.
   */
  protected readonly editing = inject(ProjectEditing);
  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #dialogs = inject(DialogService);
  readonly #toast = inject(ToastService);

  /**
   * A template reaches only members of its class, so the constant of the module is handed on here.
   */
  protected readonly folderNameRules = FOLDER_NAME_RULES;
  /**
   * These two are called in the template with the present `files()` and what was picked or
   * removed. Their result goes to `setFiles`, which stores it.
   */
  protected readonly withUploads = withUploads;
  protected readonly withoutFile = withoutFile;
  /**
   * Reads the input and not `editing.existing`, which the effect below fills only later. The right
   * fields therefore show from the first rendering on.
   */
  protected readonly creating = computed(() => !this.existing());
  /** It stands below the field, and need not be said again beside the button. */
  protected readonly titleProblem = computed(() => {
    const { name } = this.editing.form();
    return this.creating() && name.trim() ? projectNameProblem(name) : null;
  });
  /**
   * Serves only as the placeholder of the folder field and follows the name while it is typed. The
   * form keeps an empty folder, and an empty folder is left out of what is sent on creation.
   */
  protected readonly newFolder = computed(() => defaultFolder(this.editing.form().name));
  /**
   * Suggestions for the folder field. Any other path may be typed as well, and
   * `projectFormProblem` judges it.
   */
  protected readonly folders = computed(() =>
    this.#engine.folderTree().map(({ path }) => ({ value: path, label: path })),
  );
  /**
   * Puts the two lists of the form into the shape that the attachment editor takes. `attachments`
   * is always empty, since a project form has pages as sources and picked files as uploads, and
   * nothing else.
   */
  protected readonly files = computed((): FormFiles => {
    const { context, uploads } = this.editing.form();
    return { attachments: [], attachmentSources: context, uploads };
  });

  constructor() {
    // An input is not yet bound while the constructor runs, so it is copied in an effect, which
    // also runs again when the input changes. Until the first run the service takes the form for a
    // new one, with blank values as its base.
    effect(() => this.editing.existing.set(this.existing()));
  }

  /**
   * Goes back to where the form was opened from: the project itself, or the list of projects when
   * there is none yet. Edits are not dropped here; the guard that `ProjectEditing` registers with
   * knows of them, and its cleanup on destroy forgets them once the address has changed.
   */
  protected close(): void {
    const project = this.existing()?.project;
    void (project ? this.#ui.openProject(project.id) : this.#ui.openTasksView('projects'));
  }

  /**
   * Replaces both lists whole, so the caller has to hand over the full set and not only what
   * changed. The arrays are copied, which keeps the lists in the form separate from those of the
   * event.
   */
  protected setFiles({ attachmentSources, uploads }: FormFiles): void {
    this.editing.edit({ context: [...attachmentSources], uploads: [...uploads] });
  }

  protected async addContext(): Promise<void> {
    const path = await this.#pickPage('Add a page to the context…');
    // Read after the dialog has closed, so that the page is added to the list as it is then and
    // not as it was when the dialog opened.
    const { context } = this.editing.form();
    // Undefined means that no page was chosen. A page already in the list is not added again, so
    // [a, b] with b picked stays [a, b].
    if (path !== undefined && !context.includes(path)) this.editing.edit({ context: [...context, path] });
  }

  protected async loadGoal(): Promise<void> {
    const path = await this.#pickPage('Load the goal from a page…');
    if (path === undefined) return;
    // Reading the page can fail. The form is touched only after the text has arrived, so a failure
    // leaves the goal as it was.
    await attempt({ told: this.#toast }, async () => {
      // The goal is the body of the page alone: its frontmatter goes first, then the blank lines
      // around what remains.
      const goal = stripFrontmatter(await this.#engine.readPageMarkdown(path)).trim();
      // Taken after the page was read and just before it is overwritten, so the undo also brings
      // back words typed while the page was loading.
      const before = this.editing.form().goal;
      this.editing.edit({ goal });
      // Where only blanks were replaced there is nothing to bring back, and no message appears.
      if (!before.trim()) return;
      // Undo sets the goal to the text from before the load. Whatever was typed into the goal
      // since then is replaced by it, while other fields stay untouched.
      const undo = { label: 'Undo', run: () => this.editing.edit({ goal: before }) };
      this.#toast.show('info', `“${pageBasename(path)}” took the place of what you had written.`, undo);
    });
  }

  /**
   * Shared by both pickers, which differ only in their title; the title also serves as the label
   * of the dialog. The promise gives the path of the chosen page, or undefined when the dialog
   * ends without one, and both callers check for that.
   */
  #pickPage(title: string): Promise<string | undefined> {
    const context: PagePickerContext = { title, kind: 'document' };
    return this.#dialogs.open<string, PagePickerContext>(PagePickerComponent, {
      context,
      label: title,
      size: 'md',
      flush: true,
      closeButton: false,
    });
  }
}
