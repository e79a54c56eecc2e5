import { Component, computed, inject, input, signal } from '@angular/core';
import type { Connector } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { agentsWithConnectorAccess } from '../../parts/connectors/connector-status.ts';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { connectorChanges } from '../connector-changes.ts';

const DELETES = 'Deletes this server, its page and its sign-in on this computer, and takes it away from every agent.';
const REMOVES = 'Removes it from every agent and clears its sign-in and settings on this computer. The page stays.';

@Component({
  selector: 'cvl-connector-removal',
  imports: [Button, Icon, SettingsSectionComponent],
  template: `
    @if (connector().source; as plugin) {
      <cvl-settings-section
        title="Remove"
        [description]="
          'The “' +
          plugin.pluginName +
          '” plugin ships this connector. Disabling or removing the plugin on its own page takes it away from every agent and clears its sign-in on this computer.'
        "
      />
    } @else {
      <cvl-settings-section [title]="isCustom() ? 'Delete' : 'Remove'" [description]="effect()">
        <button sectionActions cvlButton variant="destructive" [disabled]="removing()" (click)="remove()">
          <cvl-icon name="lucideTrash2" size="14" />{{ isCustom() ? 'Delete server' : 'Remove connector' }}
        </button>
      </cvl-settings-section>
    }
  `,
})
export class ConnectorRemoval {
  readonly connector = input.required<Connector>();
  /** One that is in no catalogue goes with its page: nothing else could bring it back. */
  readonly isCustom = input.required<boolean>();

  readonly #engine = inject(EngineService);
  readonly #changes = connectorChanges(this.#engine);
  readonly #bridge = inject(BRIDGE);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);
  readonly #ui = inject(UiStateService);
  protected readonly removing = signal(false);
  protected readonly effect = computed(() => (this.isCustom() ? DELETES : REMOVES));

  protected async remove(): Promise<void> {
    const [{ id, name }, isCustom] = [this.connector(), this.isCustom()];
    const agents = agentsWithConnectorAccess(this.#engine.personas(), id).map(({ agent }) => agent.name);
    const losing = agents.length ? ` ${agents.join(', ')} ${agents.length === 1 ? 'loses' : 'lose'} access.` : '';
    const agreed = await this.#confirm.ask({
      title: `${isCustom ? 'Delete' : 'Remove'} ${name}?`,
      body: this.effect() + losing,
      confirmLabel: isCustom ? 'Delete server' : 'Remove connector',
    });
    if (!agreed) return;
    await attempt({ told: this.#toast, busy: this.removing }, async () => {
      const { error } = await this.#bridge.connectorDisconnect(id, true);
      if (error) throw new Error(error);
      await this.#changes.removeConnector(id, isCustom);
      this.#toast.success(`${name} ${isCustom ? 'deleted' : 'removed'}.`);
      await this.#ui.goIntegrations();
    });
  }
}
