import { Component, computed, inject, input } from '@angular/core';
import type { Persona } from '@corvelane/protocol';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { AgentAvatarComponent } from '../../../ui/agents/agent-avatar.ts';
import { personaById } from '../../../ui/agents/agent-identity.ts';
import { Badge } from '../../../ui/status/badge.ts';
import { isPersonalPath } from '../../../ui/format/files.ts';
import type { Option } from '../../../ui/controls/options.ts';
import { Select } from '../../../ui/controls/select.ts';
import { Picker } from './picker.ts';

/** Chooses an agent by its id; the empty text stands for none. */
@Component({
  selector: 'cvl-agent-picker',
  imports: [AgentAvatarComponent, Badge, Select],
  template: `
    <button
      cvlSelect
      aria-label="Agent"
      [class.cvl-picker]="inline()"
      [options]="options()"
      [value]="value()"
      [disabled]="disabled()"
      [face]="face"
      (valueChange)="pick($event)"
    >
      <ng-template let-option>
        @if (personaOf(option.value); as persona) {
          <cvl-agent-avatar [agent]="persona" aria-hidden="true" />
          <span class="cvl-label">{{ option.label }}</span>
          @if (isPersonal(persona)) {
            <span cvlBadge>Personal</span>
          }
        } @else {
          <span class="cvl-label">{{ option.label }}</span>
        }
      </ng-template>
    </button>
    <ng-template #face>
      @if (personaOf(value()); as persona) {
        <cvl-agent-avatar [agent]="persona" aria-hidden="true" />
        <span class="cvl-label">{{ persona.name }}</span>
      } @else {
        <span class="cvl-label" [class.cvl-placeholder]="!noneLabel()">{{ noneLabel() ?? 'No agents' }}</span>
      }
    </ng-template>
  `,
})
export class AgentPickerComponent extends Picker {
  /** Offers to choose none. */
  readonly noneLabel = input<string>();

  readonly #engine = inject(EngineService);
  protected readonly options = computed((): Option[] => {
    const agents = this.#engine.activePersonas().map(({ id, name }) => ({ value: id, label: name }));
    const none = this.noneLabel();
    return none === undefined ? agents : [{ value: '', label: none }, ...agents];
  });

  protected personaOf(id: string): Persona | undefined {
    return personaById(this.#engine.personas(), id);
  }

  protected isPersonal({ path }: Persona): boolean {
    return isPersonalPath(path);
  }
}
