import { Component, computed, inject, signal } from '@angular/core';
import type { LibraryAgent } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { CronPickerComponent } from '../../parts/work/cron-picker.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';
import { Badge } from '../../ui/status/badge.ts';
import { agentChanges } from '../agent-changes.ts';

/** What an agent of the library will do and set up, before it joins the team. */
@Component({
  selector: 'cvl-library-agent-dialog',
  imports: [AgentAvatarComponent, Badge, Button, CronPickerComponent, DIALOG, Switch],
  template: `
    <header class="flex items-center gap-3">
      <cvl-agent-avatar
        size="lg"
        [agent]="{ id: agent.slug, name: agent.name, icon: agent.icon, color: agent.color }"
      />
      <h2 cvlDialogTitle>Add {{ agent.name }}</h2>
    </header>
    <p class="mt-2">{{ agent.description }}</p>
    <dl class="cvl-agent-plan">
      @if (agent.creates.length || agent.spaces.length) {
        <dt>Folders</dt>
        <dd>
          @for (item of agent.creates; track item.path) {
            <span class="flex items-center gap-2">
              <span class="truncate" [title]="item.path">{{ item.path }}{{ item.kind === 'folder' ? '/' : '' }}</span>
              <span [cvlBadge]="item.exists ? 'soft' : 'accent'">{{ item.exists ? 'Already there' : 'New' }}</span>
            </span>
          }
          @if (agent.spaces.length) {
            <span class="cvl-meta">Sees only {{ agent.spaces.join(', ') }}</span>
          }
        </dd>
      }
      @if (agent.web) {
        <dt>Web</dt>
        <dd>Searches and reads web pages</dd>
      }
      <dt>Changes</dt>
      <dd>Proposes for review</dd>
      <dt>Routine</dt>
      @if (agent.schedule) {
        <dd class="flex! items-center gap-3">
          <span class="flex-1">{{ agent.scheduledRun }}</span>
          <input
            cvlSwitch
            type="checkbox"
            aria-label="Run on this schedule"
            [checked]="routineOn()"
            (change)="routineOn.set($any($event.target).checked)"
          />
        </dd>
      } @else {
        <dd>When you ask. You can add a routine on the agent's page.</dd>
      }
    </dl>
    @if (agent.schedule) {
      <div class="cvl-card" data-spacing="sm">
        <cvl-cron-picker [value]="schedule()" (valueChange)="schedule.set($event)" />
      </div>
      <p class="cvl-meta mt-2" role="status">{{ startNote() }}</p>
    }
    @if (error(); as error) {
      <p class="mt-2 text-destructive" role="alert">{{ error }}</p>
    }
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Cancel</button>
      <button cvlButton [disabled]="busy()" (click)="add()">Add agent</button>
    </footer>
  `,
})
export class LibraryAgentDialogComponent {
  protected readonly dialog = injectDialog<LibraryAgent>();
  protected readonly agent = this.dialog.context;
  readonly #changes = agentChanges(inject(EngineService));
  readonly #settings = inject(SettingsService);

  protected readonly schedule = signal(this.agent.schedule ?? '');
  protected readonly routineOn = signal(true);
  protected readonly busy = signal(false);
  protected readonly error = signal<string | null>(null);
  protected readonly startNote = computed(() => {
    if (!this.routineOn()) return "Start it later from the agent's page.";
    return this.#settings.providerConfigured()
      ? 'Starts on this computer after you add it.'
      : 'Starts on this computer once AI is connected.';
  });

  protected async add(): Promise<void> {
    const { slug, schedule } = this.agent;
    await attempt({ told: this.error, busy: this.busy }, async () => {
      const routine = schedule ? { schedule: this.schedule(), routineOn: this.routineOn() } : { routineOn: false };
      await this.#changes.addLibraryAgent({ slug, ...routine });
      this.dialog.close();
    });
  }
}
