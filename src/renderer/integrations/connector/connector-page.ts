import { Component, computed, DestroyRef, effect, inject, input, resource, untracked } from '@angular/core';
import { ownEntry, scopeOfPath } from '@corvelane/protocol';
import { ownAppRedirectUrl } from '@corvelane/protocol/model/connectors/oauth-client';
import { AccountService } from '../../app/account/account-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { catalogEntry, catalogSetupSteps } from '../../parts/connectors/catalog/connector-catalog.ts';
import { ConnectorLogoComponent } from '../../parts/connectors/connector-logo.ts';
import {
  agentsWithConnectorAccess,
  connectionSentence,
  connectorProblem,
} from '../../parts/connectors/connector-status.ts';
import { ConnectorTestService } from '../../parts/connectors/connector-test-service.ts';
import { ScopeFieldComponent } from '../../parts/definitions/scope-field.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { Button } from '../../ui/controls/button.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Note } from '../../ui/status/note.ts';
import { BundlePanel } from './bundle-panel.ts';
import { ConnectPanelComponent } from './connect-panel.ts';
import { ConnectorNotes } from './connector-notes.ts';
import { ConnectorRemoval } from './connector-removal.ts';
import { SetupGuideComponent } from './setup-guide.ts';
import { ToolPermissionsComponent } from './tool-permissions.ts';

/** As the engine says it of a connector whose program was unpacked on another computer only. */
const BUNDLE_MISSING = 'Bundle not installed on this computer';
const NOT_LOADED = 'This connector could not be loaded. Go back to Integrations and open it again.';

/** One connector: how it is connected, what agents may do with it, and who has it. */
@Component({
  selector: 'cvl-connector-page',
  imports: [
    AgentAvatarComponent,
    Badge,
    BundlePanel,
    Button,
    ConnectorLogoComponent,
    ConnectorNotes,
    ConnectorRemoval,
    ConnectPanelComponent,
    IconButton,
    Note,
    Panel,
    ScopeFieldComponent,
    SetupGuideComponent,
    ToolPermissionsComponent,
    Tooltip,
  ],
  hostDirectives: [PageShell],
  template: `
    @if (failure(); as failure) {
      @if (!detail()) {
        <h1 class="sr-only">Connector</h1>
      }
      <p cvlNote="error">{{ failure }}</p>
      <div><button cvlButton variant="outline" (click)="ui.goIntegrations()">Back to Integrations</button></div>
    } @else if (!detail()) {
      <p class="cvl-meta" role="status">Loading this connector…</p>
    }
    <!-- Another connector begins anew: nothing that was typed or said for one stands under the name of the next. -->
    @for (detail of shown(); track detail.connector.id) {
      @let connector = detail.connector;
      <header class="mb-2 flex items-start gap-4">
        <cvl-connector-logo size="lg" aria-hidden="true" [logo]="entry()?.logo" [name]="connector.name" />
        <div class="min-w-0 grow">
          <div class="flex items-center gap-2.5">
            <h1 class="font-heading text-heading font-semibold tracking-tight">{{ connector.name }}</h1>
            @if (entry(); as entry) {
              <span cvlBadge>{{ entry.category }}</span>
            }
          </div>
          <p class="truncate text-muted-foreground">{{ entry()?.blurb ?? connector.url ?? connector.command }}</p>
          @if (connector.source; as plugin) {
            <p class="cvl-meta" [attr.data-plugin-connector]="plugin.pluginId">
              Shipped by the “{{ plugin.pluginName }}” plugin
            </p>
          }
          <p class="cvl-meta mt-0.5">{{ status() }}</p>
        </div>
        <button cvlIconButton="lucideX" cvlTooltip="Back to Integrations" (click)="ui.goIntegrations()"></button>
      </header>
      @if (setupSteps().length) {
        <cvl-setup-guide [steps]="setupSteps()" [done]="connection()?.connected ?? false" />
      }
      @if (row()?.needs === bundleMissing) {
        <cvl-bundle-panel [connector]="connector" />
      }
      <cvl-connect-panel [connector]="connector" [redirectUrl]="redirectUrl()" />
      <cvl-tool-permissions
        cvlPanel="flush"
        [connector]="connector"
        [cache]="detail.cache"
        [toolTokens]="detail.toolTokens"
      />
      <cvl-connector-notes [connector]="connector" />
      <section cvlPanel="flush" aria-labelledby="connector-agents">
        <h2 id="connector-agents" class="px-4 pt-3 font-semibold">Agents using this</h2>
        <ul role="list" class="pb-1">
          @for (use of agents(); track use.agent.id) {
            <li class="cvl-item min-h-9! px-4!">
              <cvl-agent-avatar [agent]="use.agent" />
              <span class="grow">
                <button class="cvl-link" (click)="ui.openAgent(use.agent.id)">{{ use.agent.name }}</button>
              </span>
              <span class="cvl-meta">{{ use.mode === 'change' ? 'Full access' : 'Read-only access' }}</span>
            </li>
          } @empty {
            <li class="cvl-meta px-4 pb-3">No agent uses this connector yet.</li>
          }
        </ul>
      </section>
      @if (scope(); as scope) {
        <div cvlPanel>
          <cvl-scope-field
            beside
            inputId="connector-scope"
            what="connector"
            [value]="scope"
            [path]="connector.path"
            [name]="connector.name"
          />
        </div>
      }
      <cvl-connector-removal [connector]="connector" [isCustom]="!entry()" />
    }
  `,
})
export class ConnectorPageComponent {
  readonly id = input.required<string>();

  readonly #engine = inject(EngineService);
  readonly #bridge = inject(BRIDGE);
  readonly #user = inject(AccountService).user;
  readonly #tests = inject(ConnectorTestService);
  protected readonly ui = inject(UiStateService);
  protected readonly bundleMissing = BUNDLE_MISSING;

  protected readonly detail = computed(() => this.#engine.connectorDetail(this.id()));
  protected readonly shown = computed(() => [this.detail()].filter((detail) => detail !== null));
  readonly #connector = computed(() => this.detail()?.connector);
  protected readonly entry = computed(() => catalogEntry(this.#connector()?.catalog));
  protected readonly row = computed(() =>
    this.#engine.connectors().find(({ connector }) => connector?.id === this.id()),
  );
  protected readonly connection = computed(() => ownEntry(this.#tests.connections(), this.id()));
  protected readonly status = computed(
    () => this.row()?.needs ?? connectionSentence(this.connection(), this.#connector()?.auth ?? 'none'),
  );
  protected readonly failure = computed(() => {
    if (!this.#engine.connectorDetailFailed(this.id())) return null;
    return connectorProblem(this.#engine.connectors(), this.id(), this.#connector()?.path ?? null) ?? NOT_LOADED;
  });
  protected readonly agents = computed(() => agentsWithConnectorAccess(this.#engine.personas(), this.id()));
  protected readonly scope = computed(() => {
    const connector = this.#connector();
    return connector && !connector.source ? scopeOfPath(connector.path) : undefined;
  });

  /** Where services send the person back to: the account carries out the sign-ins of those who have one. */
  readonly #accountRedirect = resource({ loader: () => this.#bridge.connectorAccountRedirectUrl() });
  protected readonly redirectUrl = computed(() => {
    const url = this.#accountRedirect.hasValue() ? this.#accountRedirect.value().url : null;
    return (this.#user() && url) || ownAppRedirectUrl();
  });
  protected readonly setupSteps = computed(() => {
    const entry = this.entry();
    return entry ? catalogSetupSteps(entry, this.redirectUrl()) : [];
  });

  constructor() {
    effect(() => {
      const id = this.id();
      untracked(() => inBackground('Reading a connector', this.#engine.openConnectorDetail(id)));
    });
    inject(DestroyRef).onDestroy(() => inBackground('Closing a connector', this.#engine.openConnectorDetail(null)));
  }
}
