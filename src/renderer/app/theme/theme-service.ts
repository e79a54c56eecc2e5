import { DOCUMENT } from '@angular/common';
import { computed, DestroyRef, effect, inject, InjectionToken, Service, type Signal, signal } from '@angular/core';
import type { ThemeMode, ThemeRow, UiSettings } from '@corvelane/protocol';
import { staysInside } from './contained.ts';
import {
  builtInTheme,
  type BuiltInTheme,
  DEFAULT_DARK_THEME,
  DEFAULT_LIGHT_THEME,
  DEFAULT_THEME_FONT,
  EDITOR_LINE_WIDTHS,
} from './built-in-themes.ts';

export type Appearance = Pick<UiSettings, 'theme' | 'activeTheme' | 'themeVars' | 'editorFontSize' | 'editorLineWidth'>;

/** The person's choices, which the window's settings provide. */
export const APPEARANCE = new InjectionToken<Signal<Appearance>>('appearance', {
  factory: () =>
    signal({
      theme: 'light',
      activeTheme: DEFAULT_LIGHT_THEME,
      themeVars: {},
      editorFontSize: 16,
      editorLineWidth: 'normal',
    }),
});

type AppliedTheme = Pick<BuiltInTheme, 'type' | 'vars' | 'font' | 'headingFont'>;

/** Keeps the look of the window in step with the person's choices. */
@Service()
export class ThemeService {
  readonly #appearance = inject(APPEARANCE);
  readonly #prefersDark = signal(false);

  /** The themes that the workspace and its plugins bring; whoever lists them sets this. */
  readonly themes = signal<readonly ThemeRow[]>([]);

  readonly #chosen = computed<{ theme: AppliedTheme; installed?: string }>(() => {
    const { theme, activeTheme } = this.#appearance();
    if (theme !== 'system') {
      const builtIn = builtInTheme(activeTheme);
      if (builtIn) return { theme: builtIn };
      const manifest = this.themes().find(({ name }) => name === activeTheme)?.manifest;
      if (manifest) {
        const { type, vars, font = DEFAULT_THEME_FONT, headingFont = DEFAULT_THEME_FONT } = manifest;
        return { theme: { type, vars, font, headingFont }, installed: activeTheme };
      }
    }
    return { theme: builtInTheme(this.resolved() === 'dark' ? DEFAULT_DARK_THEME : DEFAULT_LIGHT_THEME)! };
  });

  /** Whether the person's choice is among those that the workspace brings, or was. */
  readonly needsInstalled = computed(() => {
    const { theme, activeTheme } = this.#appearance();
    return theme !== 'system' && !builtInTheme(activeTheme);
  });
  readonly mode = computed(() => this.#chosen().theme.type);
  /** The name of the applied theme when it is an installed one, whose own stylesheet belongs in the page too. */
  readonly installedTheme = computed(() => this.#chosen().installed);

  constructor() {
    const document = inject(DOCUMENT);
    const preference = document.defaultView?.matchMedia?.('(prefers-color-scheme: dark)');
    if (preference) {
      const follow = () => this.#prefersDark.set(preference.matches);
      follow();
      preference.addEventListener('change', follow);
      inject(DestroyRef).onDestroy(() => preference.removeEventListener('change', follow));
    }

    const root = document.documentElement;
    let applied: string[] = [];
    effect(() => {
      const properties = this.#properties();
      for (const name of applied) root.style.removeProperty(name);
      for (const [name, value] of Object.entries(properties)) root.style.setProperty(name, value);
      applied = Object.keys(properties);
      root.dataset['theme'] = this.mode();
      // Regions that ask for trust then take the application's own colours.
      root.toggleAttribute('data-foreign-theme', this.#isForeign());
    });
  }

  resolved(mode: ThemeMode = this.#appearance().theme): 'light' | 'dark' {
    return mode === 'system' ? (this.#prefersDark() ? 'dark' : 'light') : mode;
  }

  #properties(): Record<string, string> {
    const { activeTheme, themeVars, editorFontSize, editorLineWidth } = this.#appearance();
    const { vars, font, headingFont } = this.#chosen().theme;
    const look = { ...vars, '--cvl-font-text': font, '--cvl-font-heading': headingFont, ...themeVars[activeTheme] };
    return {
      ...Object.fromEntries(Object.entries(look).filter(([, value]) => staysInside(value))),
      '--cvl-editor-font-size': `${editorFontSize}px`,
      '--cvl-editor-max-width': EDITOR_LINE_WIDTHS[editorLineWidth],
    };
  }

  /** Whether others than the application have a say in the colours. */
  #isForeign(): boolean {
    const { activeTheme, themeVars } = this.#appearance();
    return this.#chosen().installed !== undefined || themeVars[activeTheme] !== undefined;
  }
}
