import { Component, computed, inject, signal } from '@angular/core';
import { AccountInstallsService } from '../../app/account/account-installs-service.ts';
import type { Answer } from '../../app/engine/contract.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { InstalledThemes } from '../../app/theme/installed-themes.ts';
import { Button } from '../../ui/controls/button.ts';
import { Checkbox } from '../../ui/controls/choices.ts';
import { counted } from '../../ui/format/counted.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { COLLAPSIBLE } from '../../ui/layout/collapsible.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Note } from '../../ui/status/note.ts';
import { SourceField } from './source-field.ts';
import { type OfferedSource, sourceLookUp } from './source-look-up.ts';
import { themeChanges } from './theme-changes.ts';

export interface ThemeImportContext {
  /** A theme that the person uses elsewhere, as the account lists it. */
  readonly offer?: OfferedSource & { readonly name: string };
}

/** Brings themes from a source into the workspace, and answers how many. */
@Component({
  selector: 'cvl-theme-import-dialog',
  imports: [Badge, Button, Checkbox, COLLAPSIBLE, DIALOG, Icon, Note, SourceField],
  template: `
    <h2 cvlDialogTitle class="flex items-center gap-2">
      <cvl-icon class="text-muted-foreground" name="lucideDownload" />
      Import a theme
    </h2>
    <div class="mt-4 grid grid-cols-1 gap-4">
      <div>
        <cvl-source-field
          [lookUp]="lookUp"
          hint="A repository URL, a link to a theme's folder, or a local folder via Browse."
        />
        <div cvlCollapsible>
          <button cvlCollapsibleTrigger class="cvl-meta">
            <cvl-icon name="lucideChevronRight" size="12" />
            Supported formats
          </button>
          <p cvlCollapsibleContent class="cvl-hint">owner/repo, or #ref for a branch or tag.</p>
        </div>
      </div>
      @if (lookUp.error(); as error) {
        <p cvlNote="error">{{ error }}</p>
      }
      @if (lookUp.entries().length) {
        <ul class="cvl-found" aria-label="Themes in this source">
          @for (entry of lookUp.entries(); track $index) {
            <li>
              @if (entry.error) {
                <p class="cvl-menu-item">
                  {{ entry.name }}
                  <span class="cvl-hint truncate" data-tone="error">
                    This theme's details could not be read: {{ entry.error }}
                  </span>
                </p>
              } @else {
                <label class="cvl-menu-item">
                  <input
                    cvlCheckbox
                    type="checkbox"
                    [id]="'import-' + entry.name"
                    [checked]="chosen().includes(entry.name)"
                    (change)="toggle(entry.name, $any($event.target).checked)"
                  />
                  <b>{{ entry.label }}</b>
                  <span class="cvl-meta">{{ entry.type === 'dark' ? 'Dark' : 'Light' }}</span>
                  @if (entry.replaces) {
                    <span cvlBadge="warning" class="ms-auto">Replaces</span>
                  }
                </label>
              }
            </li>
          }
        </ul>
      }
    </div>
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Cancel</button>
      <button cvlButton [disabled]="!canInstall()" (click)="install()">
        @if (installing()) {
          Installing…
        } @else {
          {{ chosen().length > 1 ? 'Install ' + chosen().length + ' themes' : 'Install' }}
        }
      </button>
    </footer>
  `,
})
export class ThemeImportDialogComponent {
  protected readonly dialog = injectDialog<ThemeImportContext | null, number>();
  readonly #changes = themeChanges(inject(EngineService));
  readonly #themes = inject(InstalledThemes);
  readonly #account = inject(AccountInstallsService);
  readonly #toast = inject(ToastService);

  protected readonly lookUp = sourceLookUp<Answer<'theme.importPreview'>['entries'][number]>({
    look: this.#changes.previewThemeImport,
    folder: ['Choose a theme folder', 'Import from this folder'],
    found: (usable) => {
      const offered = usable.find(({ name }) => name === this.dialog.context?.offer?.name);
      const only = usable.length === 1 ? usable[0] : undefined;
      this.chosen.set([offered ?? only].flatMap((theme) => theme?.name ?? []));
    },
  });
  /** In the order in which they were ticked. */
  protected readonly chosen = signal<readonly string[]>([]);
  protected readonly installing = signal(false);
  protected readonly canInstall = computed(
    () => this.lookUp.id() !== null && this.chosen().length > 0 && !this.installing(),
  );

  constructor() {
    const offer = this.dialog.context?.offer;
    if (offer) this.lookUp.begin(offer);
  }

  protected toggle(name: string, ticked: boolean): void {
    this.chosen.update((names) => [...names.filter((other) => other !== name), ...(ticked ? [name] : [])]);
  }

  protected async install(): Promise<void> {
    const id = this.lookUp.id();
    if (id === null || !this.canInstall()) return;
    const names = this.chosen();
    await attempt({ told: this.lookUp.error, busy: this.installing }, async () => {
      const count = await this.#changes.importThemes(id, [...names]);
      if (count === 0) throw new Error('What was found is no longer at hand. Look it up again.');
      await this.#themes.refreshAfterInstall();
      this.#toast.success(`Installed ${counted(count, 'theme')}.`);
      void this.#account.publishThemes(names);
      this.dialog.close(count);
    });
  }
}
