import { booleanAttribute, Component, inject, input, output } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { ToastService } from '../../ui/overlays/toast.ts';

@Component({
  selector: 'cvl-run-now',
  imports: [Button, Icon],
  host: { class: 'contents' },
  template: `
    <button cvlButton variant="ghost" size="sm" edge="start" [disabled]="disabled()" (click)="run.emit()">
      <cvl-icon name="lucidePlay" size="12" />Run now
    </button>
  `,
})
export class RunNow {
  readonly disabled = input(false, { transform: booleanAttribute });
  readonly run = output();
}

/** Leads to the conversation in which the work is done. */
@Component({
  selector: 'cvl-open-run',
  imports: [Button],
  host: { class: 'contents' },
  template: ` <button cvlButton variant="ghost" size="sm" edge="start" (click)="ui.openRun(run())">Open chat</button> `,
})
export class OpenRun {
  readonly run = input.required<string>();
  protected readonly ui = inject(UiStateService);
}

/** Stops an agent at work. */
@Component({
  selector: 'cvl-stop-run',
  imports: [Button, Icon],
  host: { class: 'contents' },
  template: `
    <button cvlButton variant="ghost" size="sm" (click)="stop()">
      <cvl-icon class="cvl-stop" name="lucideSquare" size="12" />Stop
    </button>
  `,
})
export class StopRun {
  readonly run = input.required<string>();
  readonly #engine = inject(EngineService);
  readonly #toast = inject(ToastService);

  protected async stop(): Promise<void> {
    await this.#engine.cancelRun(this.run()).catch(() => this.#toast.error('Could not stop the run.'));
  }
}
