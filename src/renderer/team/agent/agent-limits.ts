import { CurrencyPipe } from '@angular/common';
import { afterRenderEffect, Component, computed, type ElementRef, inject, input, viewChild } from '@angular/core';
import { ActivatedRoute, Router } from '@angular/router';
import { externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';
import { EngineService } from '../../app/engine/engine-service.ts';
import { liveRead } from '../../app/engine/live-read.ts';
import { approvedBy, UnsavedChangesService } from '../../app/navigation/unsaved-changes-service.ts';
import { Field } from '../../ui/controls/field.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { AgentEditing } from './agent-editing.ts';

/** What the application allows a run that has no limits of its own. */
const DEFAULTS = { budgetUsd: '2', steps: '80', minutes: '10' };

/** What an agent may spend, and how long it may work. */
@Component({
  selector: 'cvl-agent-limits',
  imports: [CurrencyPipe, Field, Panel, TextInput],
  host: { class: 'contents' },
  template: `
    @let form = editing.form();
    <section #budgets cvlPanel class="cvl-form-part">
      <header>
        <h2 class="flex-1">Budgets</h2>
        <span class="cvl-meta">{{ spent() | currency: 'USD' }} spent this month</span>
      </header>
      <div class="cvl-pair">
        @if (onPlan()) {
          <p class="cvl-meta">
            Runs on your plan, so there is nothing to bill. It still stops after
            {{ form.maxSteps.trim() || defaults.steps }} steps or at its time limit.
          </p>
        } @else {
          <cvl-field label="Per run (USD)">
            <input
              #perRun
              cvlInput
              id="agent-budget"
              type="number"
              min="0"
              step="0.5"
              [placeholder]="defaults.budgetUsd"
              [value]="form.budgetUsd"
              (input)="editing.edit({ budgetUsd: $any($event.target).value })"
            />
          </cvl-field>
        }
        <cvl-field label="Per month (USD)">
          <input
            #perMonth
            cvlInput
            id="agent-monthly"
            type="number"
            min="0"
            step="1"
            placeholder="No cap"
            [value]="form.monthlyBudgetUsd"
            (input)="editing.edit({ monthlyBudgetUsd: $any($event.target).value })"
          />
        </cvl-field>
      </div>
      <p class="cvl-hint">
        @if (!onPlan()) {
          Runs stop at the per-run limit.
        }
        No new runs start after the monthly limit is reached.
      </p>
    </section>
    <section cvlPanel class="cvl-form-part">
      <h2>Run limits</h2>
      <div class="cvl-pair">
        <cvl-field label="Steps per run">
          <input
            cvlInput
            id="agent-steps"
            type="number"
            min="1"
            step="1"
            [placeholder]="defaults.steps"
            [value]="form.maxSteps"
            (input)="editing.edit({ maxSteps: $any($event.target).value })"
          />
        </cvl-field>
        <cvl-field label="Time limit (minutes)">
          <input
            cvlInput
            id="agent-timeout"
            type="number"
            min="1"
            step="1"
            [placeholder]="defaults.minutes"
            [value]="form.timeoutMinutes"
            (input)="editing.edit({ timeoutMinutes: $any($event.target).value })"
          />
        </cvl-field>
      </div>
      <p class="cvl-hint">A step is one model response and its tool calls.</p>
    </section>
  `,
})
export class AgentLimitsComponent {
  /** "budgets" or "monthly-budget" leads to that field once. */
  readonly focus = input<string>();

  protected readonly editing = inject(AgentEditing);
  protected readonly defaults = DEFAULTS;
  protected readonly onPlan = computed(() => externalAgentOf(this.editing.form().model) !== null);
  readonly #engine = inject(EngineService);
  readonly #spending = liveRead(() => {
    this.#engine.runsVersion();
    return this.#engine.spendSummary('month');
  });
  protected readonly spent = computed(
    () => this.#spending()?.agents.find(({ agentId }) => agentId === this.editing.id())?.costUsd ?? 0,
  );

  private readonly budgets = viewChild.required<ElementRef<HTMLElement>>('budgets');
  private readonly perRun = viewChild<ElementRef<HTMLInputElement>>('perRun');
  private readonly perMonth = viewChild.required<ElementRef<HTMLInputElement>>('perMonth');
  readonly #router = inject(Router);
  readonly #route = inject(ActivatedRoute);
  readonly #unsaved = inject(UnsavedChangesService);
  #isTaken = false;

  constructor() {
    afterRenderEffect(() => {
      const focus = this.focus();
      if (this.#isTaken || (focus !== 'budgets' && focus !== 'monthly-budget')) return;
      this.#isTaken = true;
      const field = ((focus === 'budgets' && this.perRun()) || this.perMonth()).nativeElement;
      this.budgets().nativeElement.scrollIntoView({ block: 'center' });
      field.focus({ preventScroll: true });
      field.select();
      const state = approvedBy(this.#unsaved.approveNavigation());
      void this.#router.navigate([], { relativeTo: this.#route, queryParams: {}, replaceUrl: true, state });
    });
  }
}
