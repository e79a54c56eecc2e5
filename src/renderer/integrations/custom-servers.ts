import { Component, computed, inject } from '@angular/core';
import type { ConnectorListRow } from '@corvelane/protocol';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { ConnectorLogoComponent } from '../parts/connectors/connector-logo.ts';
import { connectorRowStatusText, isCustomConnectorRow } from '../parts/connectors/connector-status.ts';
import { ConnectorTestService } from '../parts/connectors/connector-test-service.ts';
import { isPersonalPath } from '../ui/format/files.ts';
import { transportLabel } from '../ui/format/labels.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Panel } from '../ui/layout/panel.ts';
import { Badge } from '../ui/status/badge.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { AddCustomServerComponent } from './add/add-custom-server.ts';

/** Connectors that no catalogue knows: added by hand, installed from a bundle, brought by a plugin, or unreadable. */
@Component({
  selector: 'cvl-custom-servers',
  imports: [AddCustomServerComponent, Badge, ConnectorLogoComponent, EmptyState, Icon, Panel],
  template: `
    <cvl-add-custom />
    @if (rows().length) {
      <section cvlPanel="flush" class="mt-3" aria-label="MCP servers">
        @for (row of rows(); track row.path) {
          <button
            class="cvl-item cvl-server"
            [disabled]="!row.connector"
            (click)="ui.goIntegrations(row.connector!.id)"
          >
            <cvl-connector-logo size="sm" aria-hidden="true" [name]="row.name" />
            <span class="grid min-w-0 grow py-1">
              <b class="font-medium">{{ row.name }}</b>
              @if (row.connector?.url ?? row.connector?.command; as place) {
                <span class="cvl-meta truncate font-mono">{{ place }}</span>
              }
              <span class="cvl-hint" [attr.data-tone]="row.connector ? null : 'error'">{{ statusSentence(row) }}</span>
            </span>
            @if (isPersonal(row.path)) {
              <span cvlBadge="outline">Personal</span>
            }
            @if (row.connector; as connector) {
              <span cvlBadge>{{ transportLabel(connector.transport) }}</span>
              @if (connector.source; as plugin) {
                <span cvlBadge><cvl-icon name="lucidePuzzle" size="12" />{{ plugin.pluginName }}</span>
              }
            }
          </button>
        }
      </section>
    } @else {
      <p cvlEmptyState><cvl-icon name="lucideBlocks" size="24" />No MCP servers yet.</p>
    }
  `,
})
export class CustomServers {
  readonly #engine = inject(EngineService);
  readonly #tests = inject(ConnectorTestService);
  protected readonly ui = inject(UiStateService);
  protected readonly transportLabel = transportLabel;
  protected readonly isPersonal = isPersonalPath;
  protected readonly rows = computed(() => this.#engine.connectors().filter(isCustomConnectorRow));

  protected statusSentence(row: ConnectorListRow): string {
    return connectorRowStatusText(row, this.#tests.connections());
  }
}
