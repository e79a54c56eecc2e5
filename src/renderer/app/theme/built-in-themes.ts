import type { EditorLineWidth, ThemeManifest } from '@corvelane/protocol';

export const DEFAULT_THEME_FONT = "'Inter', ui-sans-serif, -apple-system, 'Segoe UI', sans-serif";
/** What "Auto" follows, and what stands in for a theme that is gone. They are the stylesheet's own two palettes. */
export const DEFAULT_LIGHT_THEME = 'daylight';
export const DEFAULT_DARK_THEME = 'night';

export const EDITOR_LINE_WIDTHS: Record<EditorLineWidth, string> = { narrow: '38rem', normal: '44rem', wide: '100%' };

export type BuiltInTheme = Required<Omit<ThemeManifest, 'variables'>>;

export const BUILT_IN_THEMES: readonly BuiltInTheme[] = (
  [
    { name: 'daylight', label: 'Daylight', type: 'light', swatches: ['#ffffff', '#f7f7f6', '#1b7c47'], vars: {} },
    {
      name: 'paper',
      label: 'Paper',
      type: 'light',
      swatches: ['#faf6ee', '#f1ebdd', '#8a5a2b'],
      vars: palette({
        background: '#faf6ee',
        foreground: '#2b2620',
        card: '#fffdf8',
        popover: '#fffdf8',
        primary: '#8a5a2b',
        primaryText: '#fff8ec',
        secondary: '#f1ebdd',
        secondaryText: '#2b2620',
        muted: '#e5ddc6',
        mutedText: '#6f6656',
        accent: '#e1d6bc',
        border: '#e2d9c6',
        ground: '#f3edde',
      }),
    },
    {
      name: 'sky',
      label: 'Sky',
      type: 'light',
      swatches: ['#f5f8fb', '#e9eff6', '#2563b8'],
      vars: palette({
        background: '#f9fbfd',
        foreground: '#1c2733',
        card: '#ffffff',
        popover: '#ffffff',
        primary: '#2563b8',
        primaryText: '#ffffff',
        secondary: '#e9eff6',
        secondaryText: '#1c2733',
        muted: '#d7e3ee',
        mutedText: '#54677a',
        accent: '#cfddeb',
        border: '#d5e0eb',
        ground: '#eef3f8',
      }),
    },
    {
      name: 'sakura',
      label: 'Sakura',
      type: 'light',
      swatches: ['oklch(0.97 0.01 340)', 'oklch(0.96 0.01 340)', '#ec4899'],
      font: "'Nunito', ui-sans-serif, sans-serif",
      headingFont: "'Cormorant Garamond', Georgia, serif",
      vars: palette({
        background: 'oklch(0.97 0.01 340)',
        foreground: 'oklch(0.25 0.02 330)',
        card: 'oklch(0.98 0.01 340)',
        popover: 'oklch(0.98 0.01 340)',
        primary: 'oklch(0.56 0.18 340)',
        primaryText: 'oklch(0.98 0 0)',
        secondary: 'oklch(0.93 0.02 340)',
        secondaryText: 'oklch(0.3 0.02 330)',
        muted: 'oklch(0.93 0.02 340)',
        mutedText: 'oklch(0.52 0.04 335)',
        accent: 'oklch(0.93 0.02 340)',
        destructive: 'oklch(0.55 0.22 25)',
        border: 'oklch(0.88 0.03 340)',
        ring: 'oklch(0.6 0.15 340)',
        ground: 'oklch(0.96 0.01 340)',
      }),
    },
    {
      name: 'meadow',
      label: 'Meadow',
      type: 'light',
      swatches: ['oklch(0.97 0.01 140)', 'oklch(0.95 0.01 140)', '#16a34a'],
      vars: palette({
        background: 'oklch(0.97 0.01 140)',
        foreground: 'oklch(0.2 0.03 145)',
        card: 'oklch(0.98 0.005 140)',
        popover: 'oklch(0.98 0.005 140)',
        primary: 'oklch(0.505 0.18 150)',
        primaryText: 'oklch(0.98 0 0)',
        secondary: 'oklch(0.93 0.02 140)',
        secondaryText: 'oklch(0.25 0.03 145)',
        muted: 'oklch(0.93 0.02 140)',
        mutedText: 'oklch(0.5 0.04 145)',
        accent: 'oklch(0.93 0.02 140)',
        destructive: 'oklch(0.55 0.22 25)',
        border: 'oklch(0.87 0.03 140)',
        ring: 'oklch(0.55 0.12 150)',
        ground: 'oklch(0.95 0.01 140)',
      }),
    },
    { name: 'night', label: 'Night', type: 'dark', swatches: ['#1e1e1e', '#181818', '#3aa76d'], vars: {} },
    {
      name: 'midnight',
      label: 'Midnight',
      type: 'dark',
      swatches: ['#0f1420', '#0b101a', '#5b8def'],
      vars: palette({
        background: '#0f1420',
        foreground: '#d3dcea',
        card: '#151c2c',
        popover: '#1a2234',
        primary: '#5b8def',
        primaryText: '#0a1020',
        secondary: '#1a2234',
        secondaryText: '#d3dcea',
        muted: '#37486a',
        mutedText: '#8593ab',
        accent: '#26334c',
        border: '#273350',
        ground: '#0b101a',
      }),
    },
    {
      name: 'ember',
      label: 'Ember',
      type: 'dark',
      swatches: ['#1a1512', '#151110', '#e08b3e'],
      vars: palette({
        background: '#1a1512',
        foreground: '#e6ddd3',
        card: '#221c17',
        popover: '#281f19',
        primary: '#e08b3e',
        primaryText: '#211508',
        secondary: '#281f19',
        secondaryText: '#e6ddd3',
        muted: '#5c4533',
        mutedText: '#a3968a',
        accent: '#433224',
        border: '#3c2f24',
        ground: '#151110',
      }),
    },
    {
      name: 'forest',
      label: 'Forest',
      type: 'dark',
      swatches: ['oklch(0.13 0.02 150)', 'oklch(0.15 0.02 150)', '#22c55e'],
      vars: palette({
        background: 'oklch(0.13 0.02 150)',
        foreground: 'oklch(0.92 0.02 145)',
        card: 'oklch(0.18 0.02 150)',
        popover: 'oklch(0.18 0.02 150)',
        primary: 'oklch(0.7 0.18 150)',
        primaryText: 'oklch(0.13 0.02 150)',
        secondary: 'oklch(0.22 0.02 150)',
        secondaryText: 'oklch(0.88 0.02 145)',
        muted: 'oklch(0.22 0.02 150)',
        mutedText: 'oklch(0.61 0.05 148)',
        accent: 'oklch(0.25 0.03 150)',
        destructive: 'oklch(0.65 0.2 25)',
        border: 'oklch(0.7 0.12 150 / 10%)',
        input: 'oklch(0.7 0.12 150 / 14%)',
        ground: 'oklch(0.15 0.02 150)',
      }),
    },
    {
      name: 'cyber',
      label: 'Cyber',
      type: 'dark',
      swatches: ['oklch(0.18 0.015 200)', 'oklch(0.15 0.015 200)', '#06b6d4'],
      font: "'Space Mono', ui-monospace, monospace",
      headingFont: "'Orbitron', ui-monospace, monospace",
      vars: palette({
        background: 'oklch(0.18 0.015 200)',
        foreground: 'oklch(0.88 0.08 185)',
        card: 'oklch(0.22 0.015 200)',
        popover: 'oklch(0.25 0.015 200)',
        primary: 'oklch(0.75 0.15 195)',
        primaryText: 'oklch(0.14 0.01 200)',
        secondary: 'oklch(0.26 0.015 200)',
        secondaryText: 'oklch(0.82 0.06 190)',
        muted: 'oklch(0.26 0.015 200)',
        mutedText: 'oklch(0.635 0.06 195)',
        accent: 'oklch(0.28 0.02 200)',
        destructive: 'oklch(0.66 0.2 25)',
        border: 'oklch(0.75 0.1 195 / 16%)',
        input: 'oklch(0.75 0.1 195 / 20%)',
        ground: 'oklch(0.15 0.015 200)',
      }),
    },
    {
      name: 'matrix',
      label: 'Matrix',
      type: 'dark',
      swatches: ['oklch(0.16 0.02 145)', 'oklch(0.13 0.02 145)', '#00ff41'],
      font: "'Share Tech Mono', ui-monospace, monospace",
      headingFont: "'Major Mono Display', ui-monospace, monospace",
      vars: palette({
        background: 'oklch(0.16 0.02 145)',
        foreground: 'oklch(0.86 0.24 142)',
        card: 'oklch(0.2 0.025 145)',
        popover: 'oklch(0.23 0.03 145)',
        primary: 'oklch(0.86 0.24 142)',
        primaryText: 'oklch(0.12 0.02 145)',
        secondary: 'oklch(0.24 0.03 145)',
        secondaryText: 'oklch(0.72 0.18 142)',
        muted: 'oklch(0.24 0.03 145)',
        mutedText: 'oklch(0.615 0.14 142)',
        accent: 'oklch(0.27 0.04 145)',
        destructive: 'oklch(0.65 0.22 25)',
        border: 'oklch(0.86 0.24 142 / 22%)',
        input: 'oklch(0.86 0.24 142 / 26%)',
        ground: 'oklch(0.13 0.02 145)',
      }),
    },
  ] satisfies Omit<ThemeManifest, 'variables'>[]
).map((theme) => ({ font: DEFAULT_THEME_FONT, headingFont: DEFAULT_THEME_FONT, ...theme }));

export const builtInTheme = (name: string): BuiltInTheme | undefined =>
  BUILT_IN_THEMES.find((theme) => theme.name === name);

interface Palette {
  background: string;
  foreground: string;
  card: string;
  popover: string;
  primary: string;
  primaryText: string;
  secondary: string;
  secondaryText: string;
  muted: string;
  mutedText: string;
  accent: string;
  destructive?: string;
  border: string;
  /** The border's colour when left out. */
  input?: string;
  /** The primary colour when left out. */
  ring?: string;
  ground: string;
}

function palette(colours: Palette): Record<string, string> {
  const { foreground, primary, border, ground, destructive } = colours;
  return {
    '--background': colours.background,
    '--foreground': foreground,
    '--card': colours.card,
    '--card-foreground': foreground,
    '--popover': colours.popover,
    '--popover-foreground': foreground,
    '--primary': primary,
    '--primary-foreground': colours.primaryText,
    '--secondary': colours.secondary,
    '--secondary-foreground': colours.secondaryText,
    '--muted': colours.muted,
    '--muted-foreground': colours.mutedText,
    '--accent': colours.accent,
    '--accent-foreground': foreground,
    ...(destructive && { '--destructive': destructive }),
    '--border': border,
    '--input': colours.input ?? border,
    '--ring': colours.ring ?? primary,
    '--cvl-app-bg': ground,
    '--sidebar': ground,
  };
}
