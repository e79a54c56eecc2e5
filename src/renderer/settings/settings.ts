import { NgComponentOutlet } from '@angular/common';
import {
  afterRenderEffect,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  signal,
  type Type,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ActivatedRoute, NavigationEnd, Router, RouterOutlet } from '@angular/router';
import type { SettingsSectionId } from '@corvelane/protocol/model/settings/settings-sections';
import { inBackground } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { errorSentence } from '../app/failure-sentences.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { SettingsService } from '../app/settings/settings-service.ts';
import { Icon } from '../ui/icons/icon.ts';
import { SIDEBAR } from '../ui/layout/sidebar.ts';
import { ToastService } from '../ui/overlays/toast.ts';
import { hasPluginSettings, pluginTitle } from './plugins/plugin-title.ts';
import { FIRST_SECTION, sectionGroups, sectionLoader } from './sections.ts';

/** Every preference, in sections; pages of their own take the place of a section. */
@Component({
  selector: 'cvl-settings',
  imports: [Icon, NgComponentOutlet, RouterOutlet, SIDEBAR],
  template: `
    <div class="cvl-settings">
      <nav aria-label="Settings">
        <h1><cvl-icon name="lucideSettings" />Settings</h1>
        @for (group of groups; track group.name) {
          <h2 class="cvl-section">{{ group.name }}</h2>
          @for (section of group.sections; track section.id) {
            <button cvlSidebarRow [active]="section.id === highlighted()" (click)="select(section.id)">
              <cvl-icon [name]="section.icon" />{{ section.label }}
            </button>
          }
        }
        @if (plugins().length) {
          <h2 class="cvl-section">Plugins</h2>
          @for (plugin of plugins(); track plugin.id) {
            <button cvlSidebarRow [active]="plugin.id === pluginPage()" (click)="ui.goPluginSettings(plugin.id)">
              <cvl-icon name="lucidePuzzle" />{{ plugin.title }}
            </button>
          }
        }
      </nav>
      <router-outlet />
      @if (childPage() === null) {
        <ng-container [ngComponentOutlet]="content()" />
      }
    </div>
  `,
})
export class SettingsComponent {
  protected readonly ui = inject(UiStateService);
  readonly #engine = inject(EngineService);
  readonly #route = inject(ActivatedRoute);
  readonly #toast = inject(ToastService);
  protected readonly groups = sectionGroups;
  readonly #active = signal<SettingsSectionId>(FIRST_SECTION);
  /** The first part of its address below the settings. */
  protected readonly childPage = signal(this.#readChildPage());
  protected readonly pluginPage = signal(this.#readPluginPage());
  protected readonly highlighted = computed(() =>
    this.pluginPage() === null ? (this.childPage() ?? this.#active()) : null,
  );
  /** Those that have something to set up. */
  protected readonly plugins = computed(() =>
    this.#engine
      .pluginRows()
      .flatMap((row) => (hasPluginSettings(row) ? [{ id: row.name, title: pluginTitle(row) }] : [])),
  );
  /** The section before stays until the next one is loaded. */
  protected readonly content = signal<Type<unknown> | null>(null);

  constructor() {
    inject(Router)
      .events.pipe(takeUntilDestroyed())
      .subscribe((event) => {
        if (!(event instanceof NavigationEnd)) return;
        this.childPage.set(this.#readChildPage());
        this.pluginPage.set(this.#readPluginPage());
      });
    effect(() => {
      const asked = this.ui.settingsSection();
      if (asked === null) return;
      this.#active.set(asked);
      this.ui.settingsSection.set(null);
    });
    effect(() => {
      const id = this.#active();
      const shown = async (): Promise<void> => {
        const section = await sectionLoader(id)?.();
        if (section && id === this.#active()) this.content.set(section);
      };
      untracked(() => inBackground('Showing a section of the settings', shown()));
    });
    // In a narrow window the list is a strip, which may not have room for the section that is open.
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    afterRenderEffect(() => {
      this.highlighted();
      element.querySelector('nav > [aria-current]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    });
    this.#tellRefusals();
  }

  protected select(id: SettingsSectionId): void {
    if (id === 'integrations') return void this.ui.goIntegrations();
    this.#active.set(id);
    if (this.childPage() !== null) void this.ui.go('settings');
  }

  #readChildPage(): string | null {
    return this.#route.snapshot.firstChild?.url[0]?.path ?? null;
  }

  /** The plugin whose settings are shown. */
  #readPluginPage(): string | null {
    const [page, id] = this.#route.snapshot.firstChild?.url ?? [];
    return page?.path === 'plugins' && id ? id.path : null;
  }

  /** The answer to a changed file setting comes when the person may be in another section. */
  #tellRefusals(): void {
    const { filesRefused } = inject(SettingsService);
    let told = filesRefused();
    effect(() => {
      const refusal = filesRefused();
      if (refusal && refusal !== told) untracked(() => this.#toast.error(errorSentence(refusal)));
      told = refusal;
    });
  }
}
