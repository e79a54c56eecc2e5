/*
 * Lets a person decide when an agent works by itself, and lists the recurring tasks assigned to
 * it. Edits to the schedule and events go into the draft shared with the surrounding page, while
 * running now, moving the routine to this device and switching to the cloud act on the saved
 * agent. For that reason several of those controls are disabled while the draft is dirty. Where
 * the routine runs is derived from the engine's live status in a chain of computed values, which
 * the cloud state can override.
 */
import { Component, computed, inject } from '@angular/core';
import type { Task } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { scheduleSentence } from '../../app/schedules/schedule-sentence.ts';
import { runsWhereLabel, untilOnlineNote } from '../../app/sync/sync-status.ts';
import { CloudRunsService } from '../../parts/work/cloud-runs.ts';
import { CronPickerComponent } from '../../parts/work/cron-picker.ts';
import { EventTriggersComponent } from '../../parts/work/event-triggers.ts';
import { TaskActionsService } from '../../parts/work/task-actions.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { RelativeTimePipe } from '../../ui/format/time-pipes.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { AgentEditing } from './agent-editing.ts';
import { hasTrigger } from './agent-form.ts';

/** When an agent works by itself, and the recurring tasks that it does. */
@Component({
  selector: 'cvl-agent-routine',
  imports: [Button, CronPickerComponent, EventTriggersComponent, Icon, Panel, RelativeTimePipe, Switch, Tooltip],
  host: { class: 'contents' },
  template: `
    @let form = editing.form();
    @let dirty = editing.dirty();
    <section class="cvl-form-part">
      <h2>Routine</h2>
      <div class="cvl-agent-line">
        <label [class.text-muted-foreground]="!form.worksAlone">
          <input
            cvlSwitch
            type="checkbox"
            id="agent-routine"
            [checked]="form.worksAlone"
            (change)="editing.edit({ worksAlone: $any($event.target).checked })"
          />Works on its own
        </label>
        @if (!dirty && cloud.nextDueAt(); as next) {
          <span class="cvl-meta">next {{ next | relativeTime }}</span>
        }
        <span [cvlTooltip]="dirty ? 'Save first. A run uses the saved agent.' : (blocked() ?? '')">
          <button
            cvlButton
            variant="outline"
            size="sm"
            [disabled]="!form.worksAlone || dirty || !form.active || blocked() !== null"
            (click)="actions.runRoutineNow(editing.id(), 'Routine')"
          >
            Run now
          </button>
        </span>
      </div>
      @if (heldElsewhere() || stillElsewhere()) {
        <div class="cvl-note cvl-agent-held">
          <cvl-icon name="lucideLaptop" size="14" />
          <div>
            <b>{{ heldLine() }}</b>
            @if (stillElsewhere(); as sentence) {
              <p>{{ sentence }}</p>
            }
          </div>
          @if (heldElsewhere()) {
            <button
              cvlButton
              variant="outline"
              size="sm"
              [disabled]="dirty"
              (click)="actions.runHere('routine', editing.id())"
            >
              Run on this device instead
            </button>
          }
        </div>
      }
      @if (form.worksAlone) {
        <div cvlPanel="sm" class="cvl-form-part">
          <cvl-cron-picker allowNone [value]="form.schedule" (valueChange)="editing.edit({ schedule: $event })" />
          <hr class="cvl-separator" />
          <cvl-event-triggers [value]="form.events" (valueChange)="editing.edit({ events: $event })" />
          @if (runs.offered() && editing.persona() && hasTrigger()) {
            <hr class="cvl-separator" />
            <div class="cvl-agent-line" [cvlTooltip]="cloud.deviceOnly() ?? ''">
              <label [class.text-muted-foreground]="!cloud.on()">
                <input
                  cvlSwitch
                  type="checkbox"
                  id="agent-cloud"
                  [checked]="cloud.on()"
                  [disabled]="dirty || cloud.deviceOnly() !== null"
                  (change)="cloud.set($any($event.target).checked)"
                />Run in the cloud
              </label>
              @if (cloud.pauseNote(); as note) {
                <span class="cvl-meta">{{ note }}</span>
                <button cvlButton variant="outline" size="sm" (click)="cloud.set(true)">Approve again</button>
              }
            </div>
          }
        </div>
        @if (!hasTrigger()) {
          <p class="cvl-meta">Add a schedule or event to enable this routine.</p>
        }
      }
      <p class="cvl-hint">
        Runs the agent's own instructions on a schedule, when something happens in the workspace, or both.
        @if (form.worksAlone && hasTrigger() && !heldElsewhere() && (heldLine() ?? cloud.runsOn()); as where) {
          {{ where }}.
        }
      </p>
    </section>
    <section class="cvl-form-part">
      <h2>Recurring tasks</h2>
      @for (task of tasks(); track task.id) {
        <div class="cvl-agent-line">
          <span [class.text-muted-foreground]="!task.enabled">{{ task.name }}</span>
          <span class="cvl-meta flex-1">{{ when(task) }}</span>
          <input
            cvlSwitch
            type="checkbox"
            [attr.aria-label]="(task.enabled ? 'Disable ' : 'Enable ') + task.name"
            [checked]="task.enabled"
            (change)="switchTask(task, $any($event.target))"
          />
          <button
            cvlButton
            variant="outline"
            size="sm"
            [attr.aria-label]="'Run now: ' + task.name"
            [disabled]="
              !task.enabled || dirty || !form.active || runs.runNowBlocked(task.id, task.cloud === true) !== null
            "
            (click)="actions.runNow(task)"
          >
            Run now
          </button>
        </div>
      } @empty {
        <p class="cvl-meta">None yet. The full list lives in Tasks, under Recurring.</p>
      }
    </section>
  `,
})
export class AgentRoutineComponent {
  /**
   * Not provided here, so it resolves to the instance of the enclosing page. The name,
   * instructions and routine are thus parts of one draft with one save.
   */
  protected readonly editing = inject(AgentEditing);
  protected readonly runs = inject(CloudRunsService);
  protected readonly actions = inject(TaskActionsService);
  readonly #engine = inject(EngineService);

  /**
   * Templates can reach class members but not imports, so the function is exposed as a field.
   */
  protected readonly when = scheduleSentence;
  /**
   * Reads the draft, so picking a schedule or event takes effect in the template at once, before
   * saving. Inside the arrow function the bare name is the imported function, not this field,
   * which would need `this`.
   */
  protected readonly hasTrigger = computed(() => hasTrigger(this.editing.form()));
  /**
   * The engine's live entry for this agent's routine. It is undefined when the engine lists none,
   * which is why the readers below use `?.`.
   */
  readonly #status = computed(() => this.#engine.routines().find(({ agentId }) => agentId === this.editing.id()));
  /**
   * Looks at the saved agent, and only an explicit true counts; a missing routine or a missing
   * `cloud` reads as not marked.
   */
  readonly #isMarked = computed(() => this.editing.persona()?.routine?.cloud === true);
  /**
   * Passes functions rather than values, so the switch can read the current agent and due time
   * later on, not just those present when this component is created. `runs`, `editing`, `#status`
   * and `#isMarked` are declared above because field initialisers run from top to bottom.
   */
  protected readonly cloud = this.runs.switchFor(
    () => {
      // An agent that has not been saved has no persona, so there is no subject for the switch to
      // act on and null is returned.
      const persona = this.editing.persona();
      if (!persona) return null;
      const { id: subjectId, name } = persona;
      return { subject: { kind: 'routine', subjectId }, name, persona, marked: this.#isMarked() };
    },
    () => this.#status()?.nextDueAt ?? null,
  );
  /**
   * Null means nothing stands in the way. Any text is the reason, which disables Run now and
   * appears as its tooltip, unless the draft is dirty: then the hint to save first takes
   * precedence. The check concerns the saved agent, since that is what a run uses.
   */
  protected readonly blocked = computed(() => {
    const persona = this.editing.persona();
    return persona && this.runs.runNowBlocked(persona.id, this.#isMarked());
  });

  /**
   * Once the routine is in the cloud, the device recorded in the status no longer matters, so it
   * is blanked here for all three values below. With a status of `other_device` and `inCloud()`
   * true, `heldElsewhere` is false and the offer to run on this device is not made.
   */
  readonly #where = computed(() => (this.cloud.inCloud() ? undefined : this.#status()?.runsWhere));
  /**
   * Used in two places: as the bold line of the held note, and at the end of the hint when the
   * routine is not held elsewhere. There `cloud.runsOn()` fills in if this has nothing to say.
   */
  protected readonly heldLine = computed(() => runsWhereLabel(this.#where()));
  /**
   * Decides on the button that brings the routine to this device, as well as on the note around
   * it.
   */
  protected readonly heldElsewhere = computed(() => this.#where()?.kind === 'other_device');
  /**
   * Can bring up the note by itself, in which case the note has no button.
   */
  protected readonly stillElsewhere = computed(() => untilOnlineNote(this.#where()));
  /**
   * A task qualifies when it belongs to this agent and has a schedule or at least one event. A
   * task with no schedule and an empty `on` list has length 0 and is left out. Disabled tasks stay
   * in the list, greyed, so that they can be switched on again.
   */
  protected readonly tasks = computed(() =>
    this.#engine.tasks().filter((task) => task.agent === this.editing.id() && (task.schedule || task.on?.length)),
  );

  /** The switch shows what came of it, which another device may have had a say in. */
  protected async switchTask({ id }: Pick<Task, 'id'>, control: HTMLInputElement): Promise<void> {
    // The wanted state is taken from the checkbox, which the browser has already flipped by the
    // time the change event arrives.
    await this.actions.setEnabled({ id }, control.checked);
    // Angular writes `checked` only when the bound value changes. If a task is off, the person
    // turns it on and the change does not take, the binding is false before and after, so the box
    // would stay ticked without this line. A task that has left the list meanwhile shows as off.
    control.checked = this.tasks().find((task) => task.id === id)?.enabled ?? false;
  }
}
