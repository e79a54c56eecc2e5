import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import type { Connector, ConnectorPermission, ConnectorToolCache, ConnectorToolRow } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { toolsChangedSinceReview } from '../../parts/connectors/connector-status.ts';
import { ConnectorTestService } from '../../parts/connectors/connector-test-service.ts';
import { type ToolPermissionRow, toolPermissionRows } from '../../parts/connectors/tool-permission-rows.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { Segments } from '../../ui/controls/segments.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Note } from '../../ui/status/note.ts';
import { connectorChanges } from '../connector-changes.ts';

type Settings = Partial<Omit<ConnectorToolRow, 'name'>>;

/** The row of one tool changed. A tool that the page does not name yet asks, whatever it does. */
function withSettings(
  rows: readonly ConnectorToolRow[],
  name: string,
  settings: Settings,
): readonly ConnectorToolRow[] {
  const known = rows.some((row) => row.name === name) ? rows : [...rows, { name, permission: 'ask' as const }];
  return known.map((row) => (row.name === name ? { ...row, ...settings } : row));
}

/** What agents may do with each tool of a connector. */
@Component({
  selector: 'cvl-tool-permissions',
  imports: [Button, Icon, Note, Segments, Switch, Tooltip],
  hostDirectives: [{ directive: Panel, inputs: ['cvlPanel'] }],
  host: { role: 'region', 'aria-label': 'Tools' },
  template: `
    <header class="flex min-h-7 items-center justify-between px-4 pt-3">
      <h2 class="font-semibold">Tools</h2>
      <button cvlButton variant="ghost" size="sm" edge="end" [disabled]="refreshing()" (click)="refresh()">
        <cvl-icon name="lucideRefreshCw" size="12" [class.animate-spin]="refreshing()" />
        {{ refreshing() ? 'Refreshing…' : 'Refresh tools' }}
      </button>
    </header>
    @if (bannerVisible()) {
      <div cvlNote="warning" class="mx-4 mt-2 flex-wrap">
        <cvl-icon name="lucideTriangleAlert" size="14" />
        <span class="flex-[1_1_12rem]">
          {{
            connector().reviewed
              ? "This server's tools changed since the team last reviewed them."
              : "Nobody has reviewed this server's tools yet."
          }}
          Check the list below, then mark it reviewed.
        </span>
        <button cvlButton variant="outline" size="sm" [disabled]="marking()" (click)="markReviewed()">
          {{ marking() ? 'Marking…' : 'Mark as reviewed' }}
        </button>
      </div>
    }
    @if (managed()) {
      <p class="cvl-meta px-4">Managed by the plugin that installed this connector.</p>
    }
    @if (rows().length) {
      <ul role="list" class="cvl-tools mt-1">
        @for (row of rows(); track row.name) {
          <li [attr.data-blocked]="row.permission === 'block' ? '' : null">
            <div class="min-w-0">
              <b class="block truncate font-mono font-medium" [cvlTooltip]="row.name" whenCut>{{ row.name }}</b>
              @if (row.description) {
                <p class="cvl-meta">{{ row.description }}</p>
              }
            </div>
            <div>
              <cvl-segments
                [label]="row.name + ' access'"
                [options]="access"
                [value]="row.readOnly ? 'reads' : 'changes'"
                [disabled]="managed()"
                (valueChange)="save(row.name, { readOnly: $event === 'reads' || undefined })"
              />
              <cvl-segments
                [label]="row.name + ' permission'"
                [options]="permissions"
                [value]="row.permission"
                [disabled]="managed()"
                (valueChange)="save(row.name, { permission: $event })"
              />
              <label [cvlTooltip]="managed() ? null : tokenHint(row)">
                <input
                  type="checkbox"
                  cvlSwitch
                  [attr.aria-label]="row.name + ' always loaded'"
                  [checked]="row.alwaysLoaded"
                  [disabled]="managed() || row.permission === 'block'"
                  (change)="save(row.name, { alwaysLoaded: $any($event.target).checked || undefined })"
                />Always loaded
              </label>
            </div>
          </li>
        }
      </ul>
    } @else {
      <p class="cvl-meta px-4 pt-1 pb-4" role="status">
        @if (isFetching()) {
          Loading this server's tools…
        } @else {
          No tools listed yet. Connect above, then click Refresh tools.
        }
      </p>
    }
  `,
})
export class ToolPermissionsComponent {
  readonly connector = input.required<Connector>();
  readonly cache = input<ConnectorToolCache | null>(null);
  readonly toolTokens = input<Readonly<Record<string, number>>>({});

  readonly #engine = inject(EngineService);
  readonly #changes = connectorChanges(this.#engine);
  readonly #tests = inject(ConnectorTestService);
  readonly #toast = inject(ToastService);

  protected readonly access = [
    { value: 'reads', label: 'Read-only' },
    { value: 'changes', label: 'Read & write' },
  ] as const;
  protected readonly permissions: readonly { value: ConnectorPermission; label: string }[] = [
    { value: 'allow', label: 'Always allow' },
    { value: 'ask', label: 'Needs approval' },
    { value: 'block', label: 'Blocked' },
  ];
  protected readonly managed = computed(() => this.connector().source !== undefined);

  /** As the page has them, or as the person has just set them. */
  readonly #decided = linkedSignal<readonly ConnectorToolRow[], readonly ConnectorToolRow[]>({
    source: () => this.connector().tools,
    computation: (tools, shown) => (shown && this.#unsaved > 0 ? shown.value : tools),
  });
  #unsaved = 0;
  #saved: Promise<void> = Promise.resolve();
  protected readonly rows = computed(() =>
    toolPermissionRows(this.cache()?.tools ?? [], this.#decided(), this.toolTokens()),
  );
  protected readonly bannerVisible = computed(() => toolsChangedSinceReview(this.connector(), this.cache()));
  protected readonly isFetching = computed(() => this.#tests.isFetching(this.connector().id));
  protected readonly refreshing = signal(false);
  protected readonly marking = signal(false);

  protected tokenHint({ tokens }: ToolPermissionRow): string {
    return tokens === 0
      ? 'Cost unknown until tools are refreshed.'
      : `Adds about ${tokens.toLocaleString()} tokens to every agent message while it stays loaded.`;
  }

  /** One after the other, and each over the page as it then is: a quick click takes back no other. */
  protected save(name: string, settings: Settings): Promise<void> {
    this.#decided.update((rows) => withSettings(rows, name, settings));
    this.#unsaved += 1;
    return (this.#saved = this.#saved.then(() => this.#save(name, settings)));
  }

  async #save(name: string, settings: Settings): Promise<void> {
    const { id } = this.connector();
    try {
      const { connector } = await this.#engine.client['connector.get']({ id });
      const tools = [...withSettings(connector.tools, name, settings)];
      const saved = await this.#changes.updateConnector(id, { tools });
      this.#unsaved -= 1;
      if (this.#unsaved === 0) this.#decided.set(saved.tools);
    } catch (error) {
      this.#unsaved -= 1;
      this.#decided.set(this.connector().tools);
      this.#toast.error(errorSentence(error));
    }
  }

  protected async refresh(): Promise<void> {
    const { id } = this.connector();
    this.refreshing.set(true);
    try {
      await this.#changes.refreshConnectorTools(id);
      this.#tests.answered(id, true);
    } catch (error) {
      this.#tests.answered(id, false);
      this.#toast.error(errorSentence(error));
    } finally {
      this.refreshing.set(false);
    }
  }

  protected async markReviewed(): Promise<void> {
    const reviewed = this.cache()?.fingerprint;
    if (reviewed === undefined) return;
    await attempt({ told: this.#toast, busy: this.marking }, () =>
      this.#changes.updateConnector(this.connector().id, { reviewed }),
    );
  }
}
