/*
 * Answers questions about installed themes and package sources, mostly by passing them on to the
 * engine's theme store and its record of installs. Removing a theme touches both: its name is
 * checked, its files are deleted, then its record is forgotten.
 */
import { stat } from 'node:fs/promises';
import { isSafeFileName, RpcError, type EngineHandlers } from '@corvelane/protocol';
import { localSourceFolder } from '@corvelane/storage';
import type { Engine } from '../engine/engine.ts';
import { findInstalledTheme, installedThemes } from '../themes/installed-themes.ts';
import { themeCss, themeRow } from '../themes/theme-package.ts';

/** Installed themes, and where packages came from. */
export const packageHandlers = (engine: Engine) =>
  ({
    'themes.list': async () => ({
      themes: await Promise.all((await installedThemes(engine.themes)).map(themeRow)),
    }),
    'themes.css': async ({ name }) => {
      const theme = findInstalledTheme(engine.themes, name);
      return { theme: theme && (await themeCss(theme)) };
    },
    'themes.remove': async ({ name }) => {
      // The folder goes first: a record is never dropped while its files remain.
      await engine.themes.deleteTree(themeFolder(name));
      await engine.installs.forgetTheme(name);
      return {};
    },

    'installs.list': () => engine.installs.list(),
    'installs.localFolder': async ({ source }) => {
      const folder = localSourceFolder(source);
      if (folder === null) return { folder, exists: false };
      // A path that is missing or cannot be read counts as not existing, and so does a file.
      return { folder, exists: (await stat(folder).catch(() => null))?.isDirectory() ?? false };
    },
  }) satisfies Partial<EngineHandlers>;

const refused = (message: string): RpcError => new RpcError(message, 'invalid_request');

/**
 * Throws before anything is deleted, so a refused name loses neither files nor record.
 */
function themeFolder(name: string): string {
  if (!isSafeFileName(name)) throw refused(`unsafe theme name: ${name}`);
  return name;
}
