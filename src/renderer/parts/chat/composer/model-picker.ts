import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { isExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { formatModelRef, GATEWAY_PROVIDER_ID, parseModelRef } from '@corvelane/protocol/model/agents/models';
import { inBackground } from '../../../app/engine/connection/reads.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { modelLabel, shortModelLabel } from '../../../ui/format/model-labels.ts';
import { catalogModel } from '../../../ui/format/models.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import type { Option } from '../../../ui/controls/options.ts';
import { Select } from '../../../ui/controls/select.ts';
import { CloudRunsService } from '../../work/cloud-runs.ts';
import { ModelMark } from './model-mark.ts';
import { Picker } from './picker.ts';

const NO_MODELS = 'No models yet. Add an API key or sign in to a plan in Settings.';

/** Chooses a model reference; the empty text stands for the default. */
@Component({
  selector: 'cvl-model-picker',
  imports: [Icon, ModelMark, Select],
  template: `
    <button
      cvlSelect
      aria-label="Model"
      [class.cvl-picker]="inline()"
      [options]="options()"
      [value]="value()"
      [disabled]="disabled()"
      [face]="face"
      (valueChange)="pick($event)"
    >
      <ng-template let-option>
        @if (option.value) {
          <cvl-model-mark [maker]="makerOf(option.value)" />
        } @else if (!option.disabled) {
          <cvl-icon name="lucideSparkles" size="14" />
        }
        <span class="cvl-label">{{ option.label }}</span>
      </ng-template>
    </button>
    <ng-template #face>
      @if (value()) {
        <cvl-model-mark [maker]="makerOf(value())" />
      } @else {
        <cvl-icon name="lucideSparkles" size="14" />
      }
      <span class="cvl-label">{{ faceLabel() }}</span>
    </ng-template>
  `,
})
export class ModelPickerComponent extends Picker {
  readonly emptyLabel = input('Workspace default');
  readonly emptyTriggerLabel = input('Default');
  /** Offers only what a run in the cloud can use. */
  readonly inCloud = input(false, { transform: booleanAttribute });

  readonly #engine = inject(EngineService);
  readonly #cloud = inject(CloudRunsService);
  /** Those of agent programs come last. */
  readonly #offered = computed(() => {
    const catalogs = this.#engine
      .modelCatalog()
      .filter(({ providerId, models }) => models.length && (!this.inCloud() || this.#runsInCloud(providerId)));
    const isProgram = ({ providerId }: { providerId: string }): boolean => isExternalAgentId(providerId);
    return [...catalogs.filter((catalog) => !isProgram(catalog)), ...catalogs.filter(isProgram)];
  });
  protected readonly options = computed((): Option[] => {
    const models = this.#offered().flatMap(({ providerId, label: group, models: offered }) =>
      offered.map(({ id, label }) => ({ value: formatModelRef(providerId, id), label, group })),
    );
    const rest = models.length ? models : [{ value: NO_MODELS, label: NO_MODELS, disabled: true }];
    return [{ value: '', label: this.emptyLabel() }, ...rest];
  });
  protected readonly faceLabel = computed(() => {
    const [value, catalogs] = [this.value(), this.#engine.modelCatalog()];
    if (!value) return this.inline() ? this.emptyTriggerLabel() : this.emptyLabel();
    if (this.inline()) return shortModelLabel(value, catalogs);
    const isProgram = isExternalAgentId(parseModelRef(value)?.providerId ?? '');
    return (isProgram ? undefined : catalogModel(value, catalogs)?.label) ?? modelLabel(value, catalogs);
  });

  constructor() {
    super();
    inBackground('Reading the models', this.#engine.refreshModelCatalogs());
  }

  /** A gateway serves models of several vendors. */
  protected makerOf(ref: string): string {
    return catalogModel(ref, this.#engine.modelCatalog())?.vendor ?? parseModelRef(ref)?.providerId ?? '';
  }

  #runsInCloud(providerId: string): boolean {
    return providerId === GATEWAY_PROVIDER_ID || this.#cloud.providers().includes(providerId);
  }
}
