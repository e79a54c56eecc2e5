/*
 * Shows the detail page for one agent, whether saved, built in or about to be created. The
 * incoming id is handed to a page-scoped `AgentEditing`, and the template then draws from its
 * `form()` for the values being edited and its `persona()` for the saved agent. Controls send
 * partial changes back through `edit`, so nested sections such as the routine one work on the same
 * draft. The save row receives that editing object as its form, while the memory dialog and the
 * chat panel are opened from the header for a saved agent.
 */
import { Component, computed, effect, inject, input, untracked } from '@angular/core';
import type { Persona } from '@corvelane/protocol';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { ModelPickerComponent } from '../../parts/chat/composer/model-picker.ts';
import { ScopeFieldComponent } from '../../parts/definitions/scope-field.ts';
import { MarkdownMiniComponent } from '../../parts/editor/mini/markdown-mini.ts';
import { FirstField } from '../../ui/behaviour/first-field.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { Field } from '../../ui/controls/field.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { SaveRowComponent } from '../../ui/layout/save-row.ts';
import { SettingsRow } from '../../ui/layout/settings.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { Note } from '../../ui/status/note.ts';
import { AgentAccessComponent } from './agent-access.ts';
import { AgentEditing } from './agent-editing.ts';
import { AgentFaceComponent } from './agent-face.ts';
import { AgentLimitsComponent } from './agent-limits.ts';
import { AgentRoutineComponent } from './agent-routine.ts';
import { type MemoryContext, MemoryDialogComponent } from './memory-dialog.ts';

/** An agent: who it is, what it does and may use, and what that may cost. */
@Component({
  selector: 'cvl-agent-detail',
  imports: [
    AgentAccessComponent,
    AgentAvatarComponent,
    AgentFaceComponent,
    AgentLimitsComponent,
    AgentRoutineComponent,
    Button,
    EmptyState,
    Field,
    FirstField,
    IconButton,
    MarkdownMiniComponent,
    ModelPickerComponent,
    Note,
    PageShell,
    Panel,
    SaveRowComponent,
    ScopeFieldComponent,
    SettingsRow,
    Switch,
    TextInput,
    Tooltip,
  ],
  providers: [AgentEditing],
  template: `
    @let persona = editing.persona();
    @let form = editing.form();
    @if (persona || editing.isNew()) {
      <div class="cvl-form-screen">
        <div cvlPageShell>
          <div class="cvl-task-head">
            <header>
              <cvl-agent-avatar size="lg" [agent]="identity()" />
              <div>
                <h1>{{ form.name || 'New agent' }}</h1>
                <p class="cvl-meta">{{ form.role || 'Agent' }}</p>
              </div>
              @if (persona) {
                <button cvlButton variant="outline" (click)="showMemory(persona)">Memory</button>
                <button cvlButton (click)="chat(persona.id)">Chat</button>
                @if (!editing.isBuiltIn()) {
                  <button
                    cvlIconButton="lucideTrash2"
                    cvlTooltip="Delete this agent"
                    (click)="editing.remove()"
                  ></button>
                }
              }
              <button
                cvlIconButton="lucideX"
                edge="end"
                aria-label="Close this agent"
                cvlTooltip="Back to Agents"
                (click)="editing.close()"
              ></button>
            </header>
          </div>
          @if (!editing.isBuiltIn()) {
            <div class="cvl-pair">
              <cvl-field label="Name" [error]="form.name ? editing.nameProblem() : null">
                <input
                  cvlInput
                  id="agent-name"
                  [cvlFirstField]="editing.isNew()"
                  [value]="form.name"
                  (input)="editing.edit({ name: $any($event.target).value })"
                />
              </cvl-field>
              <cvl-field label="Role">
                <input
                  cvlInput
                  id="agent-role"
                  placeholder="e.g. Researcher"
                  [value]="form.role"
                  (input)="editing.edit({ role: $any($event.target).value })"
                />
              </cvl-field>
            </div>
            <cvl-agent-face
              [icon]="form.icon"
              [color]="form.color"
              (iconChange)="editing.edit({ icon: $event })"
              (colorChange)="editing.edit({ color: $event })"
            />
          }
          <div cvlPanel>
            @for (row of switches(); track row.field) {
              <label cvlSettingsRow>
                <span>{{ row.title }}<span class="cvl-hint">{{ row.help }}</span></span>
                <input
                  cvlSwitch
                  type="checkbox"
                  [checked]="form[row.field]"
                  (change)="turn(row.field, $any($event.target).checked)"
                />
              </label>
            }
          </div>
          @if (editing.isBuiltIn()) {
            <p cvlNote>The assistant’s instructions can’t be edited. Create an agent in Team to use your own.</p>
            <section class="cvl-form-part">
              <h2>Collaborators</h2>
              <p class="cvl-meta">The assistant can assign work to any active agent.</p>
            </section>
          } @else {
            <div class="cvl-field" role="group" aria-label="Instructions">
              <span class="font-medium">Instructions</span>
              <cvl-markdown-mini
                placeholder="What this agent is for, how it works, what it must never do."
                [value]="form.instructions"
                (valueChange)="editing.edit({ instructions: $event })"
              />
            </div>
            <cvl-agent-routine />
            <cvl-agent-access />
          }
          <div class="cvl-pair">
            <div class="cvl-field">
              <span class="font-medium">Model</span>
              <cvl-model-picker
                emptyLabel="Workspace default"
                [value]="form.model"
                (valueChange)="editing.edit({ model: $event })"
              />
              <span class="cvl-hint">The workspace default applies unless you pin one here.</span>
            </div>
            @if (!editing.isBuiltIn()) {
              <cvl-scope-field
                inputId="agent-scope"
                [value]="form.scope"
                [path]="persona?.path ?? null"
                [name]="persona?.name ?? ''"
                [disabled]="!editing.isNew() && (editing.saving() || editing.dirty())"
                (valueChange)="editing.edit({ scope: $event })"
              />
            }
          </div>
          <cvl-agent-limits [focus]="focus()" />
        </div>
        <cvl-save-row
          [form]="editing"
          [isNew]="editing.isNew()"
          [problem]="form.name ? editing.scheduleProblem() : editing.nameProblem()"
        />
      </div>
    } @else {
      <div cvlEmptyState>Pick an agent from the Team view.</div>
    }
  `,
})
export class AgentDetailComponent {
  /** "new", or that of an agent. */
  readonly id = input.required<string>();
  /**
   * Handed on unchanged to the limits section. It is undefined when the page is opened without it.
   */
  readonly focus = input<string>();

  /**
   * Comes from this component's own `providers`, so each page instance has its own draft, which
   * ends with the page. `AgentRoutineComponent` sits inside this template and injects the same
   * instance. Providing it there as well would split the draft in two.
   */
  protected readonly editing = inject(AgentEditing);
  readonly #ui = inject(UiStateService);
  readonly #dialogs = inject(DialogService);

  /**
   * Built from the form and not from the saved agent, so the header avatar follows a new name,
   * icon or colour before anything is saved. An agent still being created has no persona, hence
   * the empty id. An icon or colour of null is turned into undefined for the avatar.
   */
  protected readonly identity = computed(() => {
    const { name, icon, color } = this.editing.form();
    return { id: this.editing.persona()?.id ?? '', name, icon: icon ?? undefined, color: color ?? undefined };
  });
  /**
   * Drops the Active row for the built-in agent, leaving Trusted and Memory; other agents get all
   * three rows. `SWITCHES` is declared below the class, which works because a computed runs when
   * it is first read, and by then the module has been evaluated.
   */
  protected readonly switches = computed(() =>
    SWITCHES.filter(({ field }) => !this.editing.isBuiltIn() || field !== 'active'),
  );

  /**
   * The id is a required input, which has no value yet while the constructor runs, and reading it
   * there directly would throw. The effect runs later, once the input is set, and again whenever
   * the page is given another id.
   */
  constructor() {
    effect(() => {
      const id = this.id();
      // The id is read outside `untracked` so that it is the effect's sole dependency. Without
      // `untracked`, signals read inside `show` would be tracked too, and a change in one of them
      // would call `show` again for the same id, possibly in the middle of an edit.
      untracked(() => this.editing.show(id));
    });
  }

  /**
   * Takes the saved agent, not the form, so a Memory switch that was flipped but not yet saved
   * does not change what the dialog says about memory being on.
   */
  protected showMemory({ id: agentId, name: agentName, memory }: Persona): void {
    // A missing `memory` counts as on: undefined and true both give `enabled: true`, and an
    // explicit false is what turns it off.
    const context: MemoryContext = { agentId, agentName, enabled: memory !== false };
    // The dialog's result is not needed here, so the promise is deliberately left unawaited.
    void this.#dialogs.open(MemoryDialogComponent, { size: 'md', context });
  }

  /**
   * Chooses the agent before asking for the panel, so the choice is already in place when the chat
   * opens.
   */
  protected chat(id: string): void {
    this.#ui.setActiveAgent(id);
    this.#ui.openPanel('chat');
  }

  /**
   * The field type is taken from `SWITCHES`, so a row added there is accepted here without a
   * second list to maintain. The computed key makes a one-field change: `turn('trusted', true)`
   * calls `edit({ trusted: true })` and mentions no other field.
   */
  protected turn(field: (typeof SWITCHES)[number]['field'], on: boolean): void {
    this.editing.edit({ [field]: on });
  }
}

const SWITCHES = [
  { field: 'active', title: 'Active', help: 'Pausing disables chat, scheduled runs, and work from other agents.' },
  {
    field: 'trusted',
    title: 'Trusted',
    help: 'Apply this agent’s changes without review. Deleted files go to the trash.',
  },
  { field: 'memory', title: 'Memory', help: 'Remembers what it learns from one chat to the next.' },
] as const;
