import type { ThemeRow } from '@corvelane/protocol';
import { BUILT_IN_THEMES, DEFAULT_THEME_FONT } from '../../app/theme/built-in-themes.ts';
import { staysInside } from '../../app/theme/contained.ts';

export interface ThemeCard {
  name: string;
  label: string;
  type: 'light' | 'dark';
  /** Two backgrounds and an accent. */
  swatches: readonly string[];
  ink: string;
  headingFont: string;
  /** The name of the plugin that brings it. */
  from?: string | undefined;
  /** Installed in this workspace by the person. */
  removable: boolean;
}

/** The themes of one type: the application's own, then the installed ones. */
export function themeCards(type: ThemeCard['type'], installed: readonly ThemeRow[]): ThemeCard[] {
  const own = BUILT_IN_THEMES.map((theme) => ({ theme, name: theme.name, from: undefined, removable: false }));
  const others = installed.flatMap(({ name, manifest, plugin }) =>
    manifest ? [{ theme: manifest, name, from: plugin?.name, removable: !plugin }] : [],
  );
  return [...own, ...others]
    .filter(({ theme }) => theme.type === type)
    .map(({ theme: { label, swatches, vars, headingFont = DEFAULT_THEME_FONT }, ...card }) => {
      const ink = vars['--foreground'] ?? (type === 'dark' ? '#e6e6e6' : '#222222');
      // A listed theme was never chosen: its colours are colours, and fetch no picture.
      const [paper = '', side = '', mark = '', text = ''] = [...swatches, ink].map((colour) =>
        staysInside(colour) ? colour : '',
      );
      return { ...card, type, label, swatches: [paper, side, mark], headingFont, ink: text };
    });
}
