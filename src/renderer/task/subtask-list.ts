/*
 * Lists the steps of a task and lets them be opened, edited, moved, added and deleted without
 * keeping a copy of them. Each edit builds a new array from rows and emits it whole through
 * rowsChange; the steps on screen change only once the parent passes that array back in. What the
 * component holds itself is which steps stand open, by row key. Adding needs its order: the key is
 * opened, the new list is emitted, and after the next render the name field takes the focus.
 */
import { afterNextRender, Component, inject, Injector, input, output, signal } from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { AgentPickerComponent } from '../parts/chat/composer/agent-picker.ts';
import { MarkdownMiniComponent } from '../parts/editor/mini/markdown-mini.ts';
import { TaskAttachmentEditorComponent, withoutFile, withUploads } from '../parts/work/attachment-editor.ts';
import { AgentAvatarComponent } from '../ui/agents/agent-avatar.ts';
import { REORDER, type Reordered } from '../ui/behaviour/reorder.ts';
import { toggled } from '../ui/behaviour/toggled.ts';
import { Button } from '../ui/controls/button.ts';
import { Switch } from '../ui/controls/choices.ts';
import { Field } from '../ui/controls/field.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { TextInput } from '../ui/controls/input.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Panel } from '../ui/layout/panel.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { Badge } from '../ui/status/badge.ts';
import { blankStep, type SubtaskRow } from './task-form.ts';

/** The steps of a task in their order, each opening in place. */
@Component({
  selector: 'cvl-task-subtask-list',
  imports: [
    AgentAvatarComponent,
    AgentPickerComponent,
    Badge,
    Button,
    Field,
    Icon,
    IconButton,
    MarkdownMiniComponent,
    Panel,
    REORDER,
    Switch,
    TaskAttachmentEditorComponent,
    TextInput,
    Tooltip,
  ],
  host: { class: 'cvl-form-part' },
  template: `
    <header>
      <h2>Subtasks</h2>
      <span class="cvl-meta num flex-1">{{ rows().length }}</span>
      <button cvlIconButton="lucidePlus" small edge="end" cvlTooltip="Add subtask" (click)="add()"></button>
    </header>
    @if (rows().length) {
      <ol cvlPanel="flush" cvlReorder class="cvl-steps" (reordered)="reorder($event)">
        @for (row of rows(); track row.key) {
          @let isOpen = openKeys().has(row.key);
          <li cvlReorderItem [attr.data-open]="isOpen || null">
            <div>
              <button cvlReorderHandle [attr.aria-label]="'Reorder ' + (row.name || 'untitled subtask')">
                <cvl-icon name="lucideGripVertical" size="14" />
              </button>
              <button class="cvl-step-name" [attr.aria-expanded]="isOpen" (click)="setOpen(row.key, !isOpen)">
                <cvl-icon name="lucideCircle" size="14" />
                <span class="min-w-0 flex-1 truncate text-start">{{ row.name || 'Untitled subtask' }}</span>
                @if (!$first) {
                  <span cvlBadge><cvl-icon name="lucideLock" size="12" />After step 1</span>
                }
                @if (row.requireReview) {
                  <span cvlBadge="warning" class="cvl-if-room">
                    <cvl-icon name="lucideShield" size="12" />Approval
                  </span>
                }
                @if (row.agent) {
                  <span class="cvl-meta cvl-if-room inline-flex items-center gap-1.5">
                    <cvl-agent-avatar [agent]="engine.avatarFor(row.agent)" aria-hidden="true" />
                    {{ engine.agentName(row.agent) }}
                  </span>
                } @else {
                  <span cvlBadge class="cvl-if-room">Manual</span>
                }
                <cvl-icon [name]="isOpen ? 'lucideChevronDown' : 'lucideChevronRight'" size="12" />
              </button>
            </div>
            @if (isOpen) {
              <div class="cvl-step-form">
                <div class="cvl-pair">
                  <cvl-field label="Name">
                    <input
                      cvlInput
                      placeholder="What this step does"
                      [id]="'subtask-name-' + row.key"
                      [value]="row.name"
                      (input)="patch(row.key, { name: $any($event.target).value })"
                    />
                  </cvl-field>
                  <div class="cvl-field">
                    <span class="font-medium">Responsible</span>
                    <cvl-agent-picker
                      noneLabel="Nobody, a manual step"
                      [value]="row.agent"
                      (valueChange)="patch(row.key, { agent: $event })"
                    />
                  </div>
                </div>
                <label class="cvl-named-setting">
                  <span>Review</span>
                  <span>
                    Needs your approval
                    <span class="cvl-hint">Pause after this step until you approve it.</span>
                  </span>
                  <input
                    cvlSwitch
                    type="checkbox"
                    [id]="'subtask-review-' + row.key"
                    [checked]="row.requireReview"
                    (change)="patch(row.key, { requireReview: $any($event.target).checked })"
                  />
                </label>
                <div class="cvl-field" role="group" aria-label="Prompt">
                  <span class="font-medium">Prompt</span>
                  <cvl-markdown-mini
                    placeholder="What this step does, in detail."
                    [value]="row.prompt"
                    (valueChange)="patch(row.key, { prompt: $event })"
                  />
                  <span class="cvl-hint">It also receives the task prompt and prior results.</span>
                </div>
                <cvl-task-attachment-editor
                  [files]="row.files"
                  (picked)="patch(row.key, { files: added(row.files, $event) })"
                  (removed)="patch(row.key, { files: without(row.files, $event) })"
                />
                <footer>
                  <button
                    cvlButton
                    variant="ghost"
                    size="sm"
                    edge="end"
                    class="text-destructive"
                    (click)="remove(row.key)"
                  >
                    <cvl-icon name="lucideTrash2" size="12" />Delete subtask
                  </button>
                </footer>
              </div>
            }
          </li>
        }
      </ol>
    } @else {
      <p class="cvl-meta">No subtasks.</p>
    }
    <button cvlButton variant="ghost" size="sm" edge="start" (click)="add()">
      <cvl-icon name="lucidePlus" size="12" />Add subtask
    </button>
  `,
})
export class TaskSubtaskListComponent {
  /**
   * The parent owns this array, so it is not changed in place. Until the parent has passed in a
   * new one, a second edit would start from the same old rows and its emit would lack the first.
   */
  readonly rows = input.required<readonly SubtaskRow[]>();
  /** For the steps that are added. */
  readonly defaultAgent = input('');
  /** The whole new list. */
  readonly rowsChange = output<SubtaskRow[]>();

  /**
   * add() runs from a click, outside an injection context, where afterNextRender needs an injector
   * handed to it.
   */
  readonly #injector = inject(Injector);
  protected readonly engine = inject(EngineService);
  /**
   * Holds row keys and not positions, so a step stays open when it is moved. The set has to be
   * replaced rather than changed in place, since a signal compares by reference.
   */
  protected readonly openKeys = signal<ReadonlySet<string>>(new Set());
  /**
   * The template reaches only members of the class, so the imported functions are held as fields.
   * What they return goes through patch() as the new files of the row.
   */
  protected readonly added = withUploads;
  protected readonly without = withoutFile;

  protected add(): void {
    // The key has to be unique: the template tracks rows by it, openKeys holds it, and the ids of
    // the input elements are made from it.
    const row = blankStep(`new-${crypto.randomUUID()}`, this.defaultAgent());
    // Opened before the list is emitted, so the form of the step is there in the first render that
    // has the row.
    this.setOpen(row.key, true);
    this.rowsChange.emit([...this.rows(), row]);
    const name = `subtask-name-${row.key}`;
    // The input does not exist yet: the parent must first pass the new list back and the view must
    // render. The id has to match the one in the template; if no such element is there, nothing
    // takes the focus.
    afterNextRender(() => document.getElementById(name)?.focus(), { injector: this.#injector });
  }

  protected patch(key: string, changes: Partial<SubtaskRow>): void {
    // Only the row with this key gets a new object, with the changes laid over its old values.
    // With rows a and b, patch('b', { name: 'Test' }) emits a as it was and b with the name
    // replaced. A key that is not in the list emits the same rows in a new array.
    this.rowsChange.emit(this.rows().map((row) => (row.key === key ? { ...row, ...changes } : row)));
  }

  protected remove(key: string): void {
    // Otherwise the key of a deleted row would stay in openKeys.
    this.setOpen(key, false);
    this.rowsChange.emit(this.rows().filter((row) => row.key !== key));
  }

  protected reorder({ previousIndex, currentIndex }: Reordered): void {
    // A copy, because splice changes the array it is called on and this one belongs to the parent.
    const rows = [...this.rows()];
    // The inner splice is an argument, so it runs first and takes the row out; currentIndex
    // therefore counts in the list without it. Moving from 0 to 2 in A, B, C, D leaves B, C, D and
    // then gives B, C, A, D.
    rows.splice(currentIndex, 0, ...rows.splice(previousIndex, 1));
    this.rowsChange.emit(rows);
  }

  protected setOpen(key: string, open: boolean): void {
    this.openKeys.update((keys) => toggled(keys, key, open));
  }
}
