import { Component, inject, input } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { ToastService } from '../../ui/overlays/toast.ts';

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
