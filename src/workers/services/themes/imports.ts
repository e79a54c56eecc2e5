/*
 * Supplies the theme-specific steps of the shared package import. Names that are taken are looked
 * up in the same store that the install writes to.
 */
import type { Engine } from '@corvelane/core/engine/engine';
import { installThemes, previewThemes } from '@corvelane/core/themes/import-themes';
import { packageImports } from '../package-imports.ts';

export const themeImports = ({ themes, installs }: Engine) =>
  packageImports({
    look: (source) => previewThemes(source, (name) => themes.exists(name)),
    nothingFound: 'No theme package was found in that folder.',
    install: (preview, chosen) => installThemes(preview, chosen, themes),
    record: (name, source) => installs.recordTheme(name, source),
  });
