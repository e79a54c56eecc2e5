/*
 * Opens the plugins of a workspace, connects them to the shell's messages and returns the faces
 * that other services use: skills, themes, handlers and connectors. Packages left by an
 * interrupted replacement are settled before the plugins open, and messages about grants and
 * watches are read once they are open. What plugins need from outside is gathered in one object,
 * so the services it draws on have to be running by then.
 */
import { findOnPath } from '@corvelane/agents/programs/process/find-on-path';
import { askModel, workspaceModel } from '@corvelane/agents/models/ask-model';
import { pluginConnectors } from '@corvelane/core/plugins/connectors/plugin-connectors';
import { pluginHandlers } from '@corvelane/core/plugins/handlers';
import { settleInterrupted } from '@corvelane/core/plugins/import/interrupted';
import { findPluginTheme, pluginThemes } from '@corvelane/core/plugins/plugin-themes';
import { closePlugins, openPlugins, type PluginSurroundings } from '@corvelane/core/plugins/plugins';
import { pluginSkills } from '@corvelane/core/plugins/skills/skill-bundles';
import { skillFetch, skillMounts } from '@corvelane/core/plugins/skills/skill-mounts';
import { followWorkspace, takeGrants } from '@corvelane/core/plugins/trust/changes';
import { loadSettings } from '@corvelane/core/workspace/settings';
import { OWN_RUNTIME } from '@corvelane/protocol/model/connectors/own-programs';
import { pluginConnectorIdPrefix } from '@corvelane/protocol/model/plugins/plugin-connector-ids';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { Ending } from '@corvelane/shared/ending';
import type { Workspace } from '../../workspace/workspace.ts';
import { IMPORT_PREVIEW_TTL_MS } from '../preview-cache.ts';
import { pluginImportHandlers } from './imports.ts';

/** The plugins of the workspace, held to what the shell says that the person allowed them. */
export async function loadPlugins(workspace: Workspace, ending: Ending) {
  const { engine, shell } = workspace;
  // First of all, so that nobody misses a package that was just being replaced.
  await settleInterrupted(engine.pluginPackages, IMPORT_PREVIEW_TTL_MS);
  const plugins = openPlugins(surroundingsOf(workspace));
  ending.add('the plugins', () => closePlugins(plugins));
  ending.add('what plugins follow', followWorkspace(plugins));
  // Grants and watches come from the shell and are applied to the opened plugins, so these readers
  // cannot be set up any earlier.
  shell.read('pluginGrants', (told) => takeGrants(plugins, told));
  shell.read('pluginWatches', ({ watches }) => plugins.watches.restore(watches));
  // The failure is shown as a status of the plugin concerned, since it affects what happens after
  // the next start.
  shell.read('pluginWatchSyncFailed', ({ pluginId }) =>
    plugins.neighbours.emitStatus(
      pluginId,
      'Its watches could not be saved on this computer, so they will not come back after a restart.',
    ),
  );
  return {
    plugins,
    skills: {
      // Computed anew on each call, as are the mounts and themes below, so callers do not hold on
      // to a list from startup.
      bundles: () => pluginSkills(plugins),
      mounts: (run: Parameters<typeof skillMounts>[1]) => skillMounts(plugins, run),
      fetch: (pluginIds: readonly string[]) => skillFetch(plugins, pluginIds),
    },
    themes: {
      list: () => pluginThemes(plugins),
      find: (name: string) => findPluginTheme(plugins, name),
    },
    handlers: { ...pluginHandlers(plugins), ...pluginImportHandlers(plugins) },
    // The application brings its own Node, which a session starts under this name.
    connectors: pluginConnectors(plugins, (command) => (command === OWN_RUNTIME ? command : findOnPath(command))),
  };
}

export type LoadedPlugins = Awaited<ReturnType<typeof loadPlugins>>;

/**
 * Models and connectors are taken from the workspace right here, so both must have started. The
 * connectors service reaches back to the plugins lazily, which keeps the two from waiting for each
 * other.
 */
function surroundingsOf(workspace: Workspace): PluginSurroundings {
  const { engine, person, start, secrets, models, connectors, shell } = workspace;
  return {
    engine,
    driver: person,
    decisionFolder: start.pluginAuditDir,
    // Settings are filed under `pluginId:name`, and the plugin's own id is part of the lookup, so
    // equal names in two plugins stay apart.
    secretSetting: (pluginId, name) => ownEntry(secrets.current.pluginSettings, `${pluginId}:${name}`),
    ai: {
      // Loads the settings on each call, so a changed default model counts from the next question
      // on.
      model: async () => workspaceModel(models.registry, (await loadSettings(engine.root)).ai.defaultModel),
      // The caller has already settled the model. Its reference is returned beside the answer, so
      // the two stay together.
      prompt: async (_, prompt, signal, { modelRef }) => ({
        modelRef,
        ...(await askModel(models.registry, modelRef, prompt, signal)),
      }),
    },
    closeConnectors(pluginId) {
      const prefix = pluginConnectorIdPrefix(pluginId);
      // Selects sessions by the id prefix of this plugin and leaves the others open. It is not
      // awaited, so the plugin side goes on while they close.
      void connectors.pool.invalidateWhere((id) => id.startsWith(prefix));
    },
    tellShell: shell.tell,
  };
}
