import { Component, computed, inject, input } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';

/** Beside a task or an agent whose work the cloud does; nothing beside any other. */
@Component({
  selector: 'cvl-cloud-mark',
  imports: [Icon, Tooltip],
  template: `
    @if (registration(); as registration) {
      @let paused = registration.status === 'paused';
      <span class="inline-flex" role="img" [cvlTooltip]="paused ? 'Paused in the cloud' : 'Runs in the cloud'">
        <cvl-icon [name]="paused ? 'lucideCloudOff' : 'lucideCloud'" size="12" />
      </span>
    }
  `,
})
export class CloudMarkComponent {
  /** The id of a task, or of an agent for its routine. */
  readonly subject = input.required<string>();
  readonly #engine = inject(EngineService);
  protected readonly registration = computed(() => this.#engine.registrationOf(this.subject()));
}
