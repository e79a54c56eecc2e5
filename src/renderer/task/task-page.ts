import {
  afterNextRender,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  untracked,
} from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { AgentPickerComponent } from '../parts/chat/composer/agent-picker.ts';
import { MarkdownMiniComponent } from '../parts/editor/mini/markdown-mini.ts';
import { TaskAttachmentEditorComponent, withoutFile, withUploads } from '../parts/work/attachment-editor.ts';
import { EventTriggersComponent } from '../parts/work/event-triggers.ts';
import { TaskTurnCardComponent } from '../parts/work/task-turn-card.ts';
import { FirstField } from '../ui/behaviour/first-field.ts';
import { Switch } from '../ui/controls/choices.ts';
import { Field } from '../ui/controls/field.ts';
import { TextInput } from '../ui/controls/input.ts';
import { Select } from '../ui/controls/select.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { Panel } from '../ui/layout/panel.ts';
import { SaveRowComponent } from '../ui/layout/save-row.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { SavedTask } from './saved-task.ts';
import { TaskScheduleEditorComponent } from './schedule-editor.ts';
import { StepPage } from './step-page.ts';
import { TaskSubtaskListComponent } from './subtask-list.ts';
import { TaskActivityComponent } from './task-activity.ts';
import { TaskEditing } from './task-editing.ts';
import { TaskHead } from './task-head.ts';

/** A task: what is to be done, by whom and when, and what came of it. */
@Component({
  selector: 'cvl-task-page',
  imports: [
    AgentPickerComponent,
    EmptyState,
    EventTriggersComponent,
    Field,
    FirstField,
    MarkdownMiniComponent,
    PageShell,
    Panel,
    SaveRowComponent,
    Select,
    StepPage,
    Switch,
    TaskActivityComponent,
    TaskAttachmentEditorComponent,
    TaskHead,
    TaskScheduleEditorComponent,
    TaskSubtaskListComponent,
    TaskTurnCardComponent,
    TextInput,
  ],
  providers: [SavedTask, TaskEditing],
  template: `
    @let task = saved.read()?.task;
    @if (task?.parent) {
      <cvl-step-page [step]="task!" />
    } @else if (task || saved.isNew()) {
      @let form = editing.form();
      <div class="cvl-form-screen">
        <div cvlPageShell>
          <cvl-task-head />
          @if (saved.turn(); as turn) {
            <section cvlPanel="sm" aria-label="Your turn">
              <cvl-task-turn-card plain [card]="turn" />
            </section>
          }
          @if (saved.isNew() && templates().length > 1) {
            <div cvlPanel="sm" class="cvl-start-from">
              <label for="task-template">Start from a template</label>
              <button
                cvlSelect
                id="task-template"
                class="w-60"
                [options]="templates()"
                [value]="''"
                [disabled]="editing.applyingTemplate()"
                (valueChange)="editing.applyTemplate($event!)"
              ></button>
            </div>
          }
          <div class="cvl-pair">
            <cvl-field label="Name">
              <input
                cvlInput
                id="task-name"
                [cvlFirstField]="saved.isNew()"
                placeholder="What this task does"
                [value]="form.name"
                (input)="editing.edit({ name: $any($event.target).value })"
              />
            </cvl-field>
            <div class="cvl-field">
              <span class="font-medium">Responsible</span>
              <cvl-agent-picker
                noneLabel="Nobody, a manual step"
                [value]="form.agent"
                (valueChange)="editing.edit({ agent: $event })"
              />
              @if (!form.agent) {
                <span class="cvl-hint">
                  With nobody assigned, this task waits for a person to do it and mark it done.
                </span>
              }
            </div>
          </div>
          <div cvlPanel>
            <label class="cvl-named-setting">
              <span>Review</span>
              <span>
                Needs your approval
                <span class="cvl-hint">Review the result in Your turn before the task is marked done.</span>
              </span>
              <input
                cvlSwitch
                type="checkbox"
                [checked]="form.requireReview"
                (change)="editing.edit({ requireReview: $any($event.target).checked })"
              />
            </label>
            @if (!saved.isTemplate()) {
              <label class="cvl-named-setting">
                <span>Cloud</span>
                <span>
                  Run in the cloud
                  <span class="cvl-hint">{{
                    (!editing.cloudOn() && editing.cloudBlocked()) ||
                    'Runs on Corvelane servers. This device can be off or asleep.'
                  }}</span>
                </span>
                <input
                  cvlSwitch
                  type="checkbox"
                  id="task-cloud"
                  [checked]="editing.cloudOn()"
                  [disabled]="!editing.cloudOn() && editing.cloudBlocked() !== null"
                  (change)="editing.edit({ cloud: $any($event.target).checked })"
                />
              </label>
            }
          </div>
          <section cvlPanel class="cvl-form-part">
            <h2>Schedule</h2>
            <cvl-task-schedule-editor [schedule]="form" [isNew]="saved.isNew()" (changed)="editing.edit($event)" />
            <hr class="cvl-separator" />
            <cvl-event-triggers
              label="Also run when"
              [value]="form.events"
              (valueChange)="editing.edit({ events: $event })"
            />
            <p class="cvl-hint">A task with events and no schedule waits in Scheduled and runs when one arrives.</p>
          </section>
          <div class="cvl-field" role="group" aria-label="Prompt">
            <span class="font-medium">Prompt</span>
            <cvl-markdown-mini
              [placeholder]="
                form.rows.length
                  ? 'What the whole task should accomplish.'
                  : 'What should be done, and what a good result looks like.'
              "
              [value]="form.prompt"
              (valueChange)="editing.edit({ prompt: $event })"
            />
            @if (form.rows.length) {
              <span class="cvl-hint">
                Every subtask receives this, and the responsible agent uses their results for the final answer.
              </span>
            }
          </div>
          <cvl-task-attachment-editor
            [files]="form.files"
            (picked)="editing.edit({ files: added(form.files, $event) })"
            (removed)="editing.edit({ files: without(form.files, $event) })"
          />
          <cvl-task-subtask-list
            [rows]="form.rows"
            [defaultAgent]="form.agent"
            (rowsChange)="editing.edit({ rows: $event })"
          />
          @if (task) {
            <cvl-task-activity />
          }
        </div>
        <cvl-save-row
          [form]="editing"
          [isNew]="saved.isNew()"
          [problem]="editing.problem()"
          [saveLabel]="saved.isNew() && form.mode === 'now' ? 'Save and run' : 'Save'"
        />
      </div>
    } @else {
      <div cvlEmptyState>
        <h1 class="sr-only">Task</h1>
        {{ editing.failed() ? 'That task could not be read. It may have been deleted.' : 'Opening the task…' }}
      </div>
    }
  `,
})
export class TaskPageComponent {
  /** "new", or that of a task. */
  readonly id = input.required<string>();
  /** The template that a new task begins with. */
  readonly template = input<string>();

  protected readonly saved = inject(SavedTask);
  protected readonly editing = inject(TaskEditing);
  readonly #engine = inject(EngineService);
  protected readonly templates = computed(() => [
    { value: '', label: 'Blank task' },
    ...this.#engine.templates().map(({ id, name }) => ({ value: id, label: name })),
  ]);
  readonly #injector = inject(Injector);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly added = withUploads;
  protected readonly without = withoutFile;

  constructor() {
    effect(() => {
      const [id, template] = [this.id(), this.template()];
      untracked(() => void this.editing.show(id, template));
    });
    effect(() => {
      this.saved.turn();
      untracked(() => this.#holdStill());
    });
  }

  /** What comes in at the top does not push away the field in which somebody writes, nor what they read further down. */
  #holdStill(): void {
    const screen = this.#host.querySelector<HTMLElement>('.cvl-page-shell');
    if (!screen) return;
    const { left, top, width, height } = screen.getBoundingClientRect();
    const writes = this.editing.dirty() && screen.contains(document.activeElement);
    if (!writes && !screen.scrollTop) return;
    const seen = writes ? document.activeElement : document.elementFromPoint(left + width / 2, top + height / 2);
    const topOfIt = (): number => seen?.getBoundingClientRect().top ?? 0;
    const before = topOfIt();
    // The browser would hold on to the head, above all that arrives.
    screen.style.overflowAnchor = 'none';
    const correct = (): void => {
      screen.scrollTop += topOfIt() - before;
      requestAnimationFrame(() => requestAnimationFrame(() => (screen.style.overflowAnchor = '')));
    };
    afterNextRender(correct, { injector: this.#injector });
  }
}
