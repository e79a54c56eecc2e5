import type { PluginRow } from '@corvelane/protocol';
import type { PluginContributes } from '@corvelane/protocol/model/plugins/plugin-contributions';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { isLucideIcon } from '../../ui/icons/icon-catalog.ts';
import { lucideName } from '../../ui/icons/icon-name.ts';

/** A plugin that the person allowed and has switched on. */
export interface EnabledPlugin {
  readonly pluginId: string;
  readonly manifest: PluginManifest;
}

export interface PluginView {
  readonly pluginId: string;
  readonly viewId: string;
  readonly title: string;
  readonly icon: string;
  readonly place: 'panel' | 'pane';
  readonly pattern: string | undefined;
}

export const enabledPlugins = (rows: readonly PluginRow[]): readonly EnabledPlugin[] =>
  rows.flatMap(({ name: pluginId, manifest, status }) =>
    status?.code === 'enabled' && manifest ? [{ pluginId, manifest }] : [],
  );

export type Contributions = ReturnType<typeof contributionsOf>;

/** What plugins add to the window, each kind in one list, in the order of the plugins. */
export function contributionsOf(plugins: readonly EnabledPlugin[]) {
  /** `named` is what every entry that runs a command has. */
  type Named = (command: string) => { pluginId: string; command: string; title: string };
  const each = <Entry>(read: (adds: PluginContributes, named: Named, plugin: EnabledPlugin) => readonly Entry[]) =>
    plugins.flatMap((plugin) => {
      const { pluginId, manifest } = plugin;
      const { contributes = {} } = manifest;
      const named: Named = (command) => {
        const title = contributes.commands?.find(({ id }) => id === command)?.title ?? command;
        return { pluginId, command, title };
      };
      return read(contributes, named, plugin);
    });
  const buttons = (entries: readonly { command: string; icon: string }[], named: Named) =>
    entries.flatMap(({ command, icon: given }) => {
      const icon = knownIcon(given);
      return icon ? [{ ...named(command), icon }] : [];
    });

  return {
    commands: each(({ commands = [] }, named) => commands.map(({ id }) => named(id))),
    slash: each(({ slash = [] }, named) => slash.map(({ token, command }) => ({ ...named(command), token }))),
    menus: each(({ menus = [] }, named) => menus.map(({ command, where }) => ({ ...named(command), where }))),
    header: each(({ header = [] }, named) => buttons(header, named)),
    toolbar: each(({ toolbar = [] }, named) => buttons(toolbar, named)),
    status: each(({ status = [] }, _, { pluginId, manifest: { name: pluginName } }) =>
      status.map(({ id: itemId }) => ({ pluginId, itemId, pluginName })),
    ),
    views: each(({ views = [] }, _, { pluginId }): PluginView[] =>
      views.map(({ id: viewId, title, icon, place, pattern }) => ({
        pluginId,
        viewId,
        title,
        icon: knownIcon(icon) ?? 'lucidePuzzle',
        place,
        pattern,
      })),
    ),
    tree: each(({ tree = [] }) =>
      tree.flatMap(({ match, icon: given, color: named }) => {
        const [icon, color] = [knownIcon(given), themeColor(named)];
        const isUsable = given === undefined || icon !== undefined;
        return isUsable && (icon ?? color) ? [{ match, ...(icon && { icon }), ...(color && { color }) }] : [];
      }),
    ),
  };
}

function knownIcon(given: string | undefined): string | undefined {
  return given === undefined ? undefined : [lucideName(given), given].find(isLucideIcon);
}

/** A colour of the theme, named with or without its leading dashes. */
function themeColor(given: string | undefined): string | undefined {
  const name = given?.replace(/^--/, '');
  return name && /^[a-z][a-z0-9-]*$/i.test(name) ? `var(--${name})` : undefined;
}
