/*
 * Answers the calls for listing, styling and importing themes by joining two sources: themes
 * installed in the engine and themes that plugins bring. The name's prefix decides which source
 * gives the CSS, while the list puts installed themes before those of plugins. Imports go through
 * a helper that is loaded on the first preview or import.
 */
import { packageHandlers } from '@corvelane/core/handlers/packages';
import { PLUGIN_THEME_PREFIX } from '@corvelane/core/themes/installed-themes';
import { themeCss, themeRow } from '@corvelane/core/themes/theme-package';
import type { Service, Workspace } from '../../workspace/workspace.ts';

// Reading archives and manifests is for the few moments in which somebody imports.
const importsOf = async (workspace: Workspace) => (await import('./imports.ts')).themeImports(workspace.engine);

/** The looks that the person installed, and those that plugins bring. */
export const themes: Service = {
  handlers(workspace) {
    const { engine, plugins } = workspace;
    const installed = packageHandlers(engine);
    let opened: ReturnType<typeof importsOf> | undefined;
    // The promise is kept, not its result, so calls that come together share one load and one
    // helper.
    const imports = () => (opened ??= importsOf(workspace));
    return {
      'themes.list': async () => {
        const { themes: own } = await installed['themes.list']();
        // Without plugins this is an empty list, and the installed themes still come through.
        const brought = (await (await plugins.ifAny())?.themes.list()) ?? [];
        return { themes: [...own, ...(await Promise.all(brought.map(themeRow)))] };
      },
      'themes.css': async (asked) => {
        if (!asked.name.startsWith(PLUGIN_THEME_PREFIX)) return installed['themes.css'](asked);
        const theme = await (await plugins.ifAny())?.themes.find(asked.name);
        return { theme: theme ? await themeCss(theme) : null };
      },
      'theme.importPreview': async ({ source }) => (await imports()).preview(source),
      'theme.import': async ({ id, names }) => (await imports()).install(id, names),
    };
  },
};
