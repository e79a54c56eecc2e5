import { Component, computed, inject, input } from '@angular/core';
import type { Task } from '@corvelane/protocol';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { Button } from '../ui/controls/button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { Panel } from '../ui/layout/panel.ts';
import { Badge } from '../ui/status/badge.ts';

/** A step by itself, which is changed only where it belongs. */
@Component({
  selector: 'cvl-step-page',
  imports: [Badge, Button, Icon, PageShell, Panel],
  template: `
    <div cvlPageShell>
      <div cvlPanel="sm">
        <div class="flex items-center gap-3">
          <cvl-icon name="lucideListChecks" class="text-muted-foreground" />
          <div class="flex-1">
            <b class="font-medium">This is a step of {{ parentName() }}.</b>
            <p class="cvl-meta">Steps are edited, reordered and run on the task that owns them.</p>
          </div>
          <button cvlButton variant="outline" size="sm" (click)="ui.openTask(step().parent!)">Open the task</button>
        </div>
      </div>
      <header class="grid gap-3">
        <h1 class="font-heading text-heading font-semibold tracking-tight">{{ step().name }}</h1>
        <p class="cvl-facts-line">
          <span cvlBadge>{{ step().agent ? engine.agentName(step().agent!) : 'Manual step' }}</span>
          @if (step().requireReview) {
            <span cvlBadge="accent">Needs approval</span>
          }
        </p>
      </header>
      @if (step().prompt.trim()) {
        <p class="text-chat whitespace-pre-line select-text">{{ step().prompt }}</p>
      }
    </div>
  `,
})
export class StepPage {
  readonly step = input.required<Task>();
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  protected readonly parentName = computed(
    () => this.engine.tasks().find(({ id }) => id === this.step().parent)?.name ?? 'its parent task',
  );
}
