import { stat } from 'node:fs/promises';
import { isSafeFileName, RpcError, type EngineHandlers } from '@corvelane/protocol';
import {
  PluginContributionId,
  PluginFolderName,
  pluginPackageRelativePath,
} from '@corvelane/protocol/model/plugins/plugin-ids';
import { localSourceFolder } from '@corvelane/storage';
import type { Engine } from '../engine/engine.ts';
import { loadSettings } from '../workspace/settings.ts';

const DEFAULT_MONTHLY_CAP_USD = 5;

/** Installed plugins and themes, as far as the folder alone tells: what runs them is not there. */
export const packageHandlers = (engine: Engine) =>
  ({
    'plugins.list': () => ({ plugins: [] }),
    'plugins.remove': async ({ id, deleteData }) => {
      const folder = pluginFolder(id);
      await engine.pluginPackages.deleteTree(folder);
      if (deleteData) await engine.pluginData.deleteTree(folder);
      await engine.installs.forgetPlugin(folder);
      return {};
    },
    'plugins.hasData': async ({ id }) => ({ hasData: await engine.pluginData.exists(pluginFolder(id)) }),
    'plugin.fileRead': async ({ pluginId, path }) => ({
      bytes: await engine.pluginPackages.readBinary(packageFile(pluginId, path)),
    }),
    'plugins.viewStateRead': async ({ pluginId, viewId }) => {
      try {
        return { state: await engine.pluginData.read(viewStatePath(pluginId, viewId)) };
      } catch {
        return { state: '' };
      }
    },
    'plugins.viewStateWrite': async ({ pluginId, viewId, state }) => {
      await engine.pluginData.writeAtomic(viewStatePath(pluginId, viewId), state);
      return { bytes: state.length };
    },
    'plugins.getSettings': () => ({ values: {} }),
    'plugins.saveSettings': ({ pluginId }) => {
      throw new RpcError(`plugin not found: ${pluginId}`, 'not_found');
    },
    'plugins.spend': async ({ pluginId }) => {
      const { monthlyBudgetUsd } = (await loadSettings(engine.root)).plugins;
      const cap = Object.hasOwn(monthlyBudgetUsd, pluginId) ? monthlyBudgetUsd[pluginId] : undefined;
      const capUsd = cap ?? DEFAULT_MONTHLY_CAP_USD;
      return { spentUsd: 0, monthAllowanceUsd: capUsd, capUsd, capIsDefault: cap === undefined };
    },
    'plugins.invocationCost': () => ({ costUsd: 0 }),

    'themes.list': () => ({ themes: [] }),
    'themes.css': () => ({ theme: null }),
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
      return { folder, exists: (await stat(folder).catch(() => null))?.isDirectory() ?? false };
    },
  }) satisfies Partial<EngineHandlers>;

const refused = (message: string): RpcError => new RpcError(message, 'invalid_request');

function pluginFolder(id: string): string {
  if (!PluginFolderName.safeParse(id).success) throw refused(`unsafe plugin id: ${id}`);
  return id;
}

function themeFolder(name: string): string {
  if (!isSafeFileName(name)) throw refused(`unsafe theme name: ${name}`);
  return name;
}

function viewStatePath(pluginId: string, viewId: string): string {
  const safe = PluginFolderName.safeParse(pluginId).success && PluginContributionId.safeParse(viewId).success;
  if (!safe) throw refused(`unsafe plugin view: ${pluginId}/${viewId}`);
  return `${pluginId}/views/${viewId}.json`;
}

function packageFile(pluginId: string, path: string): string {
  const inside = path.startsWith(`${pluginId}/`) ? pluginPackageRelativePath(path.slice(pluginId.length + 1)) : null;
  if (inside === null) throw new RpcError(`"${path}" is not a file in plugin "${pluginId}"`, 'not_found');
  return `${pluginId}/${inside}`;
}
