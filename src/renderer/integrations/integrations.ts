import { Component, computed, inject, signal } from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { type CatalogEntry, CONNECTOR_CATEGORIES } from '../parts/connectors/catalog/catalog-entry.ts';
import { CONNECTOR_CATALOG } from '../parts/connectors/catalog/connector-catalog.ts';
import { catalogTileStatus } from '../parts/connectors/connector-status.ts';
import { ConnectorTestService } from '../parts/connectors/connector-test-service.ts';
import { TextInput } from '../ui/controls/input.ts';
import { Icon } from '../ui/icons/icon.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { SettingsHeaderComponent } from '../ui/layout/settings.ts';
import { Badge } from '../ui/status/badge.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { TABS } from '../ui/tabs/tabs.ts';
import { connectorChanges } from './connector-changes.ts';
import { ConnectorTileComponent } from './connector-tile.ts';
import { CustomServers } from './custom-servers.ts';

/** The services that agents can use: those that the application knows, and those that people add themselves. */
@Component({
  selector: 'cvl-integrations',
  imports: [Badge, ConnectorTileComponent, CustomServers, EmptyState, Icon, SettingsHeaderComponent, TABS, TextInput],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Integrations" description="Services your agents can use.">
      <label class="cvl-search-box w-52">
        <cvl-icon name="lucideSearch" size="14" />
        <input
          cvlInput
          placeholder="Search integrations…"
          aria-label="Search integrations"
          [value]="query()"
          (input)="search($any($event.target).value)"
        />
      </label>
    </cvl-settings-header>
    <div class="cvl-integrations" cvlTabs [value]="tab()" (valueChange)="tab.set($event)">
      <div cvlTabList aria-label="Integrations sections">
        <button cvlTab="connectors">Connectors</button>
        <button cvlTab="servers">MCP servers</button>
      </div>
      <div cvlTabPanel="connectors">
        @for (category of categories(); track category.name) {
          <section class="cvl-services" [attr.aria-label]="category.name">
            <h2>{{ category.name }}<span cvlBadge class="tabular-nums">{{ category.entries.length }}</span></h2>
            @for (entry of category.entries; track entry.id) {
              <cvl-connector-tile [entry]="entry" [status]="statusOf(entry)" (activate)="openTile(entry)" />
            }
          </section>
        } @empty {
          <p cvlEmptyState role="status">
            <cvl-icon name="lucideSearch" size="24" />
            Nothing matches “{{ query() }}”. Clear the search to see every integration.
          </p>
        }
      </div>
      <div cvlTabPanel="servers"><cvl-custom-servers /></div>
    </div>
  `,
})
export class IntegrationsComponent {
  readonly #engine = inject(EngineService);
  readonly #changes = connectorChanges(this.#engine);
  readonly #tests = inject(ConnectorTestService);
  readonly #ui = inject(UiStateService);

  protected readonly tab = signal('connectors');
  protected readonly query = signal('');
  protected readonly categories = computed(() => {
    const wanted = this.query().trim().toLowerCase();
    const found = CONNECTOR_CATALOG.filter(({ name, blurb }) =>
      [name, blurb].some((text) => text.toLowerCase().includes(wanted)),
    );
    return CONNECTOR_CATEGORIES.map((name) => ({
      name,
      entries: found.filter(({ category }) => category === name),
    })).filter(({ entries }) => entries.length > 0);
  });
  #adding = false;

  /** What is searched for is in the catalogue. */
  protected search(query: string): void {
    this.query.set(query);
    this.tab.set('connectors');
  }

  protected statusOf(entry: CatalogEntry) {
    return catalogTileStatus(entry, this.#engine.connectors(), this.#tests.connections());
  }

  /** Adds the service, unless it is there already. A failure is told by the window's error handler. */
  protected async openTile(entry: CatalogEntry): Promise<void> {
    const known = this.#engine.connectors().find(({ connector }) => connector?.catalog === entry.id)?.connector;
    if (known) return void this.#ui.goIntegrations(known.id);
    if (this.#adding) return; // a second click would add a second one
    this.#adding = true;
    try {
      const { id, name, transport, url, auth, secrets, headers, command, args, env, signIn } = entry;
      const catalog = { id, name, transport, url, auth, secrets, headers, command, args, env, signIn };
      const [created] = (await this.#changes.createConnector({ catalog })).ids;
      if (created) await this.#ui.goIntegrations(created);
    } finally {
      this.#adding = false;
    }
  }
}
