import { Component, computed, inject, signal } from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { groupByCategory } from '../parts/templates/catalogue.ts';
import { TemplateCardComponent } from '../parts/templates/template-card.ts';
import { searchTemplates } from '../parts/templates/template-connectors.ts';
import { TemplatesService } from '../parts/templates/templates-service.ts';
import { TemplatesUnavailableComponent } from '../parts/templates/templates-unavailable.ts';
import { Button } from '../ui/controls/button.ts';
import { TextInput } from '../ui/controls/input.ts';
import { RelativeTimePipe } from '../ui/format/time-pipes.ts';
import { Icon } from '../ui/icons/icon.ts';
import { COLLAPSIBLE } from '../ui/layout/collapsible.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { SettingsHeaderComponent } from '../ui/layout/settings.ts';
import { DialogService } from '../ui/overlays/dialog.ts';
import { Badge } from '../ui/status/badge.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { openTemplateInstallDialog } from './install/install-dialog.ts';

/** The catalogue of templates, and the way to one in a folder of this computer. */
@Component({
  selector: 'cvl-templates',
  imports: [
    Badge,
    Button,
    COLLAPSIBLE,
    EmptyState,
    Icon,
    RelativeTimePipe,
    SettingsHeaderComponent,
    TemplateCardComponent,
    TemplatesUnavailableComponent,
    TextInput,
  ],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Templates">
      <div class="w-52">
        <label class="cvl-search-box">
          <cvl-icon name="lucideSearch" size="14" />
          <input
            cvlInput
            placeholder="Search templates"
            aria-label="Search templates"
            [value]="query()"
            (input)="query.set($any($event.target).value)"
          />
        </label>
        @if (templates.fromCache() && templates.fetchedAt()) {
          <span class="cvl-hint">Last updated {{ templates.fetchedAt() | relativeTime }}</span>
        }
      </div>
    </cvl-settings-header>
    @if (templates.error()) {
      <cvl-templates-unavailable />
    } @else if (!templates.index()) {
      <div cvlEmptyState role="status"><i class="cvl-spinner"></i>Loading templates…</div>
    } @else {
      @for (group of shown(); track group.label) {
        <section class="cvl-shelf" [attr.aria-label]="group.label">
          <h2>
            {{ group.label }}
            @if (group.category) {
              <span cvlBadge class="tabular-nums">{{ group.entries.length }}</span>
            }
          </h2>
          @for (entry of group.entries; track entry.id) {
            <cvl-template-card fill [entry]="entry" />
          }
        </section>
      } @empty {
        <p cvlEmptyState role="status"><cvl-icon name="lucideSearch" size="24" />No template matches.</p>
      }
    }
    <section cvlCollapsible>
      <button cvlCollapsibleTrigger class="cvl-hint">
        <cvl-icon name="lucideChevronRight" size="12" />Install from a folder
      </button>
      <form cvlCollapsibleContent (submit)="$event.preventDefault(); previewLocal()">
        <div class="mt-2 flex gap-2">
          <input
            cvlInput
            class="font-mono"
            placeholder="local:/path/to/bundle"
            aria-label="Template folder"
            spellcheck="false"
            [value]="localSource()"
            (input)="localSource.set($any($event.target).value)"
          />
          <button cvlButton variant="outline" (click)="browse()">Browse…</button>
          <button cvlButton type="submit" variant="secondary" [disabled]="!localPath()">Preview</button>
        </div>
      </form>
    </section>
  `,
})
export class TemplatesComponent {
  readonly #engine = inject(EngineService);
  readonly #dialogs = inject(DialogService);
  protected readonly templates = inject(TemplatesService);

  protected readonly query = signal('');
  protected readonly shown = computed(() => {
    if (this.query().trim()) return groupByCategory(searchTemplates(this.templates.entries(), this.query()));
    const featured = { category: null, label: 'Featured', entries: this.templates.featured() };
    return [featured, ...this.templates.categories()].filter(({ entries }) => entries.length > 0);
  });

  protected readonly localSource = signal('');
  protected readonly localPath = computed(() =>
    this.localSource()
      .trim()
      .replace(/^local:\s*/, ''),
  );

  protected async browse(): Promise<void> {
    const folder = await this.#engine.pickFolder('Choose a template folder', 'Use this folder');
    if (folder) this.localSource.set(`local:${folder}`);
  }

  protected previewLocal(): void {
    const path = this.localPath();
    if (path) void openTemplateInstallDialog(this.#dialogs, { source: { kind: 'local', path }, entry: null });
  }
}
