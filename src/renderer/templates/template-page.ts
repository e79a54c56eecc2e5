import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, signal } from '@angular/core';
import { TEMPLATE_IMAGE_ORIGIN } from '@corvelane/protocol/model/paths/asset-urls';
import { FIRST_RUN_PENDING } from '@corvelane/protocol/model/plugins/installed-templates';
import { EngineService } from '../app/engine/engine-service.ts';
import { errorSentence } from '../app/failure-sentences.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { ConnectorLogoComponent } from '../parts/connectors/connector-logo.ts';
import { artifactDisplayName, templateIconName } from '../parts/templates/catalogue.ts';
import { catalogConnector } from '../parts/templates/template-connectors.ts';
import { templateGallery } from '../parts/templates/template-gallery.ts';
import { TemplatesService } from '../parts/templates/templates-service.ts';
import { TemplatesUnavailableComponent } from '../parts/templates/templates-unavailable.ts';
import { AgentAvatarComponent } from '../ui/agents/agent-avatar.ts';
import { Button } from '../ui/controls/button.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { IconTile } from '../ui/icons/icon-tile.ts';
import { Icon } from '../ui/icons/icon.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { Panel } from '../ui/layout/panel.ts';
import { DialogService } from '../ui/overlays/dialog.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { Note } from '../ui/status/note.ts';
import { openTemplateInstallDialog } from './install/install-dialog.ts';
import { pageRows } from './page-rows.ts';

type Place = 'top' | 'bottom';

/** What a template is, brings and needs, and the means to install it. */
@Component({
  selector: 'cvl-template-page',
  imports: [
    AgentAvatarComponent,
    Button,
    ConnectorLogoComponent,
    EmptyState,
    Icon,
    IconButton,
    IconTile,
    NgTemplateOutlet,
    Note,
    Panel,
    TemplatesUnavailableComponent,
    Tooltip,
  ],
  hostDirectives: [PageShell],
  template: `
    @if (entry(); as entry) {
      <header class="cvl-template-head">
        <div>
          <span cvlIconTile><cvl-icon size="20" [name]="iconName()" /></span>
          <h1>{{ entry.name }}</h1>
          <p class="cvl-hint">
            Version {{ entry.version }}
            @for (need of needs(); track need.id) {
              <cvl-connector-logo size="xs" [logo]="need.logo" [name]="need.name" [title]="need.name" />
            }
          </p>
        </div>
        @if (entry.cover) {
          <img class="cvl-cover" alt="" [src]="images + entry.cover" />
        }
        <button cvlIconButton="lucideX" cvlTooltip="Back to Templates" (click)="ui.goTemplates()"></button>
      </header>
      <div class="cvl-story">
        <p>{{ entry.headline }}</p>
        @for (paragraph of entry.readme.story; track $index) {
          <p>{{ paragraph }}</p>
        }
      </div>
      <ng-container *ngTemplateOutlet="ready; context: { $implicit: 'top' }" />
      @if (steps().length) {
        <section>
          <h2>How it works</h2>
          <ol class="cvl-numbered" role="list">
            @for (step of steps(); track $index) {
              <li>
                <b>
                  {{ step.lead }}
                  @for (connector of step.connectors; track connector.id) {
                    <cvl-connector-logo
                      size="xs"
                      [logo]="connector.logo"
                      [name]="connector.name"
                      [title]="connector.name"
                    />
                  }
                </b>
                @if (step.rest) {
                  <p>{{ step.rest }}</p>
                }
              </li>
            }
          </ol>
        </section>
      }
      <section class="grid gap-4">
        <h2>What you get</h2>
        @if (entry.screenshots.length) {
          <div class="cvl-screenshots" tabindex="0" role="group" aria-label="Screenshots">
            @for (image of entry.screenshots; track image) {
              <img [alt]="'Screenshot ' + ($index + 1) + ' of ' + entry.name" [src]="images + image" />
            }
          </div>
        }
        @if (entry.counts.agents) {
          <section class="cvl-lines">
            <header>
              <h3>Agents</h3>
              <span class="cvl-hint">{{ entry.counts.agents }}</span>
            </header>
            @for (agent of agents(); track agent.id) {
              <div class="cvl-line-item" data-tall>
                <cvl-agent-avatar size="md" aria-hidden="true" [agent]="agent" />
                <span class="cvl-label"> <b>{{ agent.name }}</b><span class="cvl-hint">{{ agent.role }}</span> </span>
                <span class="cvl-hint">{{ agent.scheduleLabel }}</span>
              </div>
            }
          </section>
        }
        @if (entry.counts.pages) {
          <section class="cvl-lines">
            <header>
              <h3>Pages</h3>
              <span class="cvl-hint">{{ entry.counts.pages }}</span>
            </header>
            @for (page of pages(); track page.path) {
              <div class="cvl-line-item" [style.padding-left.rem]="0.5 + 1.5 * page.depth">
                <cvl-icon [name]="page.folder ? 'lucideFolder' : 'lucideFileText'" /><b>{{ page.name }}</b>
              </div>
            }
          </section>
        }
        @if (entry.artifact) {
          <section class="cvl-lines">
            <header>
              <h3>Artifact</h3>
              <span class="cvl-hint">{{ entry.counts.artifacts }}</span>
            </header>
            <div class="cvl-line-item">
              <cvl-icon name="lucideAppWindow" /><b>{{ artifactName(entry.artifact) }}</b>
            </div>
          </section>
        }
        @if (entry.counts.skills) {
          <section class="cvl-lines">
            <header>
              <h3>Skills</h3>
              <span class="cvl-hint">{{ entry.counts.skills }}</span>
            </header>
            @for (skill of entry.skills; track skill.key) {
              <div class="cvl-line-item" data-tall>
                <cvl-icon name="lucideSparkles" />
                <span class="cvl-label">
                  <b>{{ skill.name }}</b
                  ><span class="cvl-hint" [title]="skill.description">{{ skill.description }}</span>
                </span>
              </div>
            }
          </section>
        }
        @if (taskCount(); as count) {
          <section class="cvl-lines">
            <header>
              <h3>Tasks</h3>
              <span class="cvl-hint">{{ count }}</span>
            </header>
            @for (task of entry.tasks; track task.name) {
              <div class="cvl-line-item">
                <cvl-icon name="lucideListTodo" /><b class="cvl-label">{{ task.name }}</b>
                <span class="cvl-hint">{{ task.scheduleLabel }}</span>
              </div>
            }
            @for (name of entry.taskTemplates; track name) {
              <div class="cvl-line-item"><cvl-icon name="lucideListTodo" /><b class="cvl-label">{{ name }}</b></div>
            }
          </section>
        }
      </section>
      <section class="cvl-lines">
        <header><h2>What it needs</h2></header>
        @for (need of needs(); track need.id) {
          <div class="cvl-line-item">
            <cvl-connector-logo size="xs" aria-hidden="true" [logo]="need.logo" [name]="need.name" />
            <b class="cvl-label">{{ need.name }}</b>
            <button
              class="cvl-link"
              [attr.aria-label]="'Connect from Integrations: ' + need.name"
              (click)="ui.goIntegrations(need.id)"
            >
              Connect from Integrations
            </button>
          </div>
        }
        @for (wish of wishes(); track $index) {
          <div class="cvl-line-item">
            <cvl-icon [name]="wish.icon" /><b class="cvl-label">{{ wish.name }}</b>
            <span class="cvl-hint">{{ wish.kind }}</span>
          </div>
        }
        @if (!needs().length && !wishes().length) {
          <p class="text-muted-foreground">Works on its own.</p>
        }
      </section>
      <ng-container *ngTemplateOutlet="ready; context: { $implicit: 'bottom' }" />

      <ng-template #ready let-place>
        <section cvlPanel class="cvl-ready" [attr.aria-label]="'Install, ' + place">
          <div>
            @if (record(); as record) {
              @if (record.incomplete) {
                <b>Installed in part, version {{ record.version }}</b>
                <p class="cvl-hint">The install stopped before its end. Reinstall to go on where it stopped.</p>
              } @else {
                <b>Installed, version {{ record.version }}</b>
              }
              @if (newer(); as version) {
                <p class="cvl-hint">Version {{ version }} available</p>
              }
            } @else {
              <b>Ready when you are</b>
              <p class="cvl-hint">
                {{
                  entry.destination === 'folder'
                    ? 'Installs into a folder you choose'
                    : 'Installs at the workspace root'
                }}
                and starts the {{ entry.firstRunAgent }}.
              </p>
            }
          </div>
          @if (waitsForFirstRun()) {
            <button cvlButton [disabled]="starting() || !aiConnected()" (click)="startFirstRun(place)">
              Start the first run
            </button>
          }
          <button cvlButton [variant]="waitsForFirstRun() ? 'outline' : 'default'" (click)="install()">
            {{ record() ? 'Reinstall' : 'Install' }}
          </button>
          @if (!aiConnected()) {
            <p class="cvl-hint">
              AI not connected. Connect it in
              <button class="cvl-link" (click)="ui.openSettings('providers')">Settings</button>. You can install now;
              the agents start once it is.
            </p>
          }
          @if (firstRunError(); as error) {
            @if (error.place === place) {
              <p cvlNote="error">{{ error.message }}</p>
            }
          }
        </section>
      </ng-template>
    } @else if (templates.index()) {
      <div cvlEmptyState>
        <cvl-icon name="lucideLayoutTemplate" size="24" />
        <h1>This template is not in the catalog.</h1>
        <button class="cvl-link" (click)="ui.goTemplates()">Browse templates</button>
      </div>
    } @else if (templates.error()) {
      <cvl-templates-unavailable />
    } @else {
      <div cvlEmptyState role="status"><i class="cvl-spinner"></i>Loading the template…</div>
    }
  `,
})
export class TemplatePageComponent {
  readonly id = input.required<string>();
  readonly #gallery = templateGallery(inject(EngineService));
  readonly #dialogs = inject(DialogService);
  protected readonly templates = inject(TemplatesService);
  protected readonly ui = inject(UiStateService);

  protected readonly images = `${TEMPLATE_IMAGE_ORIGIN}/`;
  protected readonly artifactName = artifactDisplayName;
  protected readonly aiConnected = this.templates.aiConnected;
  protected readonly starting = signal(false);
  /** Told in the panel from which the run was started. */
  protected readonly firstRunError = signal<{ place: Place; message: string } | null>(null);

  protected readonly entry = computed(() => this.templates.entry(this.id()));
  protected readonly record = computed(() => this.templates.installed(this.id()));
  protected readonly newer = computed(() => this.templates.newerAvailable(this.id()));
  protected readonly waitsForFirstRun = computed(() => {
    const record = this.record();
    return record?.firstRun === FIRST_RUN_PENDING && !record.incomplete;
  });
  protected readonly iconName = computed(() => templateIconName(this.entry()?.icon));
  protected readonly needs = computed(() => (this.entry()?.needs ?? []).map(catalogConnector));
  protected readonly steps = computed(() =>
    (this.entry()?.readme.steps ?? []).map((step) => {
      const text = `${step.lead} ${step.rest}`.toLowerCase();
      return { ...step, connectors: this.needs().filter(({ name }) => text.includes(name.toLowerCase())) };
    }),
  );
  protected readonly agents = computed(() =>
    (this.entry()?.agents ?? []).map((agent) => ({ ...agent, id: agent.name })),
  );
  protected readonly pages = computed(() => {
    const entry = this.entry();
    return pageRows((entry?.pages ?? []).filter((path) => path !== entry?.artifact)); // which has a place of its own
  });
  protected readonly taskCount = computed(() => {
    const entry = this.entry();
    return entry ? entry.counts.tasks + entry.taskTemplates.length : 0;
  });
  /** What it asks and recommends. */
  protected readonly wishes = computed(() => {
    const entry = this.entry();
    if (!entry) return [];
    const { asks, recommends } = entry;
    return [
      ...asks.map(({ label }) => ({ name: label, icon: 'lucidePencil', kind: 'Asked when you install' })),
      ...recommends.plugins.map((name) => ({ name, icon: 'lucidePuzzle', kind: 'Recommended plugin' })),
      ...recommends.themes.map((name) => ({ name, icon: 'lucidePalette', kind: 'Recommended theme' })),
    ];
  });

  protected install(): void {
    const [entry, record] = [this.entry(), this.record()];
    if (!entry) return;
    const stopped = record?.incomplete && record.version === entry.version;
    void openTemplateInstallDialog(this.#dialogs, {
      source: { kind: 'catalog', id: entry.id },
      entry,
      resumes: stopped ? record.folder : undefined,
    });
  }

  protected async startFirstRun(place: Place): Promise<void> {
    const agent = this.record()?.firstRunAgent ?? this.entry()?.firstRunAgent ?? '';
    this.starting.set(true);
    this.firstRunError.set(null);
    try {
      const threadId = await this.#gallery.startTemplateFirstRun(this.id());
      const agentId = await this.templates.firstRunAgentId(threadId, agent);
      if (agentId) await this.ui.openThreadChat(threadId, agentId);
    } catch (error) {
      this.firstRunError.set({ place, message: errorSentence(error) });
    } finally {
      this.starting.set(false);
    }
  }
}
