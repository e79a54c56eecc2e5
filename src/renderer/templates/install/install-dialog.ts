import { Component, computed, DestroyRef, inject, signal } from '@angular/core';
import type { TemplateInstallPreview, TemplateInstallResult } from '@corvelane/protocol';
import { isRefusal } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { EditorSessionService } from '../../app/sessions/editor-session-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { ConnectorLogoComponent } from '../../parts/connectors/connector-logo.ts';
import { plannedWriteCount, templateIconName } from '../../parts/templates/catalogue.ts';
import { InstallPreviewComponent } from '../../parts/templates/install-preview.ts';
import { scheduleSwitchKey } from '../../parts/templates/install-writes.ts';
import { catalogConnector } from '../../parts/templates/template-connectors.ts';
import { templateGallery } from '../../parts/templates/template-gallery.ts';
import { TemplateSettingsFieldsComponent } from '../../parts/templates/template-settings-fields.ts';
import { destinationProblem } from '../../parts/templates/template-settings.ts';
import { CloudRunsService } from '../../parts/work/cloud-runs.ts';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { DIALOG, type DialogService, injectDialog } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Note } from '../../ui/status/note.ts';
import { Progress } from '../../ui/status/progress.ts';
import { type InstallContext, initialInstallSettings, schedulesForCloud, startPage } from './install-plan.ts';

export const openTemplateInstallDialog = (dialogs: DialogService, context: InstallContext): Promise<unknown> =>
  dialogs.open(TemplateInstallDialogComponent, { context, size: 'md', closeButton: false });

/** Asks where a template goes, shows all that it would write, and installs it. */
@Component({
  selector: 'cvl-template-install-dialog',
  imports: [
    Button,
    ConnectorLogoComponent,
    DIALOG,
    Icon,
    InstallPreviewComponent,
    Note,
    Progress,
    TemplateSettingsFieldsComponent,
  ],
  host: { class: 'cvl-install' },
  template: `
    <h2 cvlDialogTitle>
      <span class="cvl-avatar" data-size="md"><cvl-icon [name]="iconName" /></span>
      {{ name() ? 'Install ' + name() : 'Install a template' }}
    </h2>
    @switch (step()) {
      @case ('settings') {
        <form (submit)="$event.preventDefault(); next()">
          <cvl-template-settings-fields
            [asks]="context.entry?.asks ?? []"
            [destination]="destination"
            [error]="settingsError()"
            [(settings)]="settings"
          />
          <button type="submit" hidden [disabled]="busy()"></button>
        </form>
      }
      @case ('preview') {
        @if (preview(); as preview) {
          <cvl-install-preview [preview]="preview" [(switches)]="switches" />
        }
      }
      @case ('done') {
        <p class="text-foreground" role="status">
          @if (stopped(); as reason) {
            <b>Installed {{ written() }} of {{ planned() }}.</b> {{ reason }}
          } @else {
            <b>Installed {{ name() }}.</b>
          }
        </p>
        @if (stopped()) {
          <cvl-progress [value]="(100 * written()) / (planned() || 1)" />
        }
        @if (result()?.firstRunFailed) {
          <p>
            First run did not start. Start it from the template page.
            <button type="button" class="cvl-link" (click)="openTemplatePage()">Open the template page</button>
          </p>
        }
        <div class="flex flex-wrap gap-2 empty:hidden">
          @if (written()) {
            @for (need of needs(); track need.id) {
              <button cvlButton variant="outline" size="sm" (click)="connect(need.id)">
                <cvl-connector-logo size="xs" aria-hidden="true" [logo]="need.logo" [name]="need.name" />
                Connect {{ need.name }}
              </button>
            }
          }
          @if (startHere(); as path) {
            <button cvlButton variant="outline" size="sm" (click)="open(path)">Open Start here</button>
          }
        </div>
      }
    }
    @if (error(); as error) {
      <p cvlNote="error">{{ error }}</p>
    }
    <footer cvlPlainFooter>
      @switch (step()) {
        @case ('settings') {
          <button cvlButton variant="outline" (click)="close()">Cancel</button>
          <button cvlButton [disabled]="busy()" (click)="next()">Next</button>
        }
        @case ('preview') {
          <button cvlButton variant="ghost" edge="start" class="mr-auto" (click)="back()">Back</button>
          <button cvlButton data-go-on [disabled]="busy()" (click)="install()">
            {{ busy() ? 'Installing…' : 'Install' }}
          </button>
        }
        @case ('done') {
          <button cvlButton variant="outline" (click)="close()">Close</button>
          @if (stopped()) {
            <button cvlButton data-go-on [disabled]="busy()" (click)="next()">Reinstall</button>
          }
        }
      }
    </footer>
  `,
})
export class TemplateInstallDialogComponent {
  readonly #engine = inject(EngineService);
  readonly #gallery = templateGallery(this.#engine);
  readonly #settingsService = inject(SettingsService);
  readonly #runs = inject(CloudRunsService);
  readonly #ui = inject(UiStateService);
  readonly #session = inject(EditorSessionService);
  readonly #toast = inject(ToastService);
  readonly #lifetime = inject(DestroyRef);
  readonly #dialog = injectDialog<InstallContext>();

  protected readonly context = this.#dialog.context;
  protected readonly destination = this.context.entry?.destination ?? 'folder';
  protected readonly iconName = templateIconName(this.context.entry?.icon);

  protected readonly step = signal<'settings' | 'preview' | 'done'>('settings');
  protected readonly settings = signal(initialInstallSettings(this.context));
  protected readonly settingsError = signal<string | null>(null);
  protected readonly error = signal<string | null>(null);
  protected readonly busy = signal(false);
  protected readonly preview = signal<TemplateInstallPreview | null>(null);
  /** Which schedules start with the install, by their keys; one that is not named starts. */
  protected readonly switches = signal<Readonly<Record<string, boolean>>>({});
  protected readonly result = signal<TemplateInstallResult | null>(null);

  protected readonly name = computed(() => this.context.entry?.name ?? this.preview()?.template.name ?? '');
  protected readonly needs = computed(() => (this.preview()?.needs ?? []).map(catalogConnector));
  protected readonly planned = computed(() => plannedWriteCount(this.preview() ?? { writes: [] }));
  protected readonly written = computed(() => plannedWriteCount({ writes: this.result()?.written ?? [] }));
  /** Why not everything was written. */
  protected readonly stopped = computed(() => {
    const result = this.result();
    return result?.firstRunFailed ? undefined : result?.error;
  });
  protected readonly startHere = computed(() => {
    const [preview, result] = [this.preview(), this.result()];
    return preview && result && startPage(preview, result);
  });

  protected close(): void {
    this.#dialog.close();
  }

  protected back(): void {
    this.error.set(null);
    this.step.set('settings');
  }

  protected async next(): Promise<void> {
    if (this.busy()) return;
    this.error.set(null);
    this.settingsError.set(destinationProblem(this.destination, this.settings().destination));
    if (this.settingsError()) return this.step.set('settings');
    this.busy.set(true);
    try {
      this.preview.set(await this.#gallery.previewTemplateInstall(this.context.source, this.settings()));
      this.result.set(null);
      this.step.set('preview');
    } catch (error) {
      if (isRefusal(error, 'template_settings_invalid')) {
        this.settingsError.set(errorSentence(error));
        this.step.set('settings');
      } else {
        this.error.set(errorSentence(error));
      }
    } finally {
      this.busy.set(false);
    }
  }

  protected async install(): Promise<void> {
    const preview = this.preview();
    if (!preview || this.busy()) return;
    this.busy.set(true);
    this.error.set(null);
    try {
      const result = await this.#gallery.installTemplate(preview.previewId, this.switches());
      this.result.set(result);
      await this.#settingsService.reloadArtifactGrants();
      if (result.error !== undefined) {
        this.step.set('done');
        // Who has closed the dialog meanwhile still hears of it.
        if (this.#lifetime.destroyed) this.#toast.error(result.error);
        return;
      }
      await this.#offerCloud(preview);
      await this.#engine.refreshTree();
      if (this.#lifetime.destroyed) return;
      const path = this.startHere();
      if (path) await this.open(path);
      else this.close();
    } catch (error) {
      this.error.set(errorSentence(error));
      if (this.#lifetime.destroyed) this.#toast.error(errorSentence(error));
    } finally {
      this.busy.set(false);
    }
  }

  async #offerCloud({ template, schedules }: TemplateInstallPreview): Promise<void> {
    const started = schedules.filter((schedule) => this.switches()[scheduleSwitchKey(schedule)] !== false);
    if (!this.#runs.offered() || !started.length) return;
    await Promise.all([this.#engine.refreshPersonas(), this.#engine.refreshTasks()]);
    const work = schedulesForCloud(started, { personas: this.#engine.personas(), tasks: this.#engine.tasks() });
    await this.#runs.approveAll(
      template.name,
      work.filter(({ persona }) => !this.#runs.deviceOnly(persona)),
    );
  }

  protected connect(connectorId: string): void {
    this.close();
    void this.#ui.goIntegrations(connectorId);
  }

  protected openTemplatePage(): void {
    this.close();
    void this.#ui.goTemplate(this.preview()!.template.id);
  }

  protected async open(path: string): Promise<void> {
    this.#session.expectWriter();
    this.close();
    await this.#ui.open(path);
  }
}
