/*
 * Writes a folder of themes for tests, from a map of relative paths to contents. `themeManifest`
 * turns a partial theme into manifest JSON by filling in defaults, and tests can use it to build
 * files of their own for `writeThemes`. Among the samples, one manifest is a bare `{}` that
 * bypasses the helper and so lacks even a name.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ThemeManifest } from '@corvelane/protocol';

type Theme = Partial<ThemeManifest> & Pick<ThemeManifest, 'name' | 'label'>;

/**
 * The given theme is spread last and replaces defaults whole: `vars` are not merged key by key.
 * `carbon-copy` passes none and gets an empty object, but its own `type` and swatches.
 */
export const themeManifest = (theme: Theme): string =>
  JSON.stringify({ type: 'light', swatches: ['#fbf4ee', '#f4e5d8', '#c2571a'], vars: {}, ...theme });

/**
 * Kept as a `Buffer` so that the bytes reach the disk unchanged. `theme.css` refers to the file as
 * `paper.gif`, relative to itself.
 */
const PIXEL = Buffer.from('R0lGODlhAQABAIAAAP///wAAACwAAAAAAQABAAACAkQBADs=', 'base64');

/** A repository of themes, one of which cannot be read. */
const SAMPLE_THEMES: Readonly<Record<string, string | Buffer>> = {
  'first-light/manifest.json': themeManifest({
    name: 'first-light',
    label: 'First light',
    vars: {
      '--background': '#fffdfb',
      '--foreground': '#33241b',
      '--card': '#fffdfb',
      '--popover': '#fffdfb',
      '--primary': '#a9460f',
      '--primary-foreground': '#fff8f2',
      '--secondary': '#f6ece3',
      '--muted': '#f3e7dc',
      '--muted-foreground': '#755f51',
      '--accent': '#f1e2d5',
      '--border': '#ecdccd',
      '--input': '#dfc8b4',
      '--ring': '#a9460f',
      '--cvl-app-bg': '#fbf4ee',
      '--sidebar': '#fbf4ee',
    },
    variables: [
      { name: '--primary', title: 'Accent', type: 'color', default: '#a9460f' },
      { name: '--first-light-paper', title: 'Paper', type: 'select', default: 'Smooth', options: ['Smooth', 'Laid'] },
    ],
  }),
  'first-light/theme.css': '.cm-content { font-style: italic; background-image: url(paper.gif) }',
  'first-light/paper.gif': PIXEL,
  'carbon-copy/manifest.json': themeManifest({
    name: 'carbon-copy',
    label: 'Carbon copy',
    type: 'dark',
    swatches: ['#1d2430', '#171c26', '#8fb8e8'],
  }),
  'tin-roof/manifest.json': '{}',
};

/**
 * Passing `files` replaces the sample set entirely; to add to it, a caller has to bring the full
 * map.
 */
export function writeThemes(folder: string, files: Readonly<Record<string, string | Buffer>> = SAMPLE_THEMES): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
}
