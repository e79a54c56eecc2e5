import { findOnPath } from '@corvelane/agents/programs/find-on-path';
import { OWN_RUNTIME } from '@corvelane/agents/connectors/sessions/program-launch';
import { askModel, workspaceModel } from '@corvelane/agents/models/ask-model';
import type { SkillBundle } from '@corvelane/agents/skills/bundle';
import type { PluginSandbox } from '@corvelane/agents/skills/skill-mount';
import { pluginConnectors } from '@corvelane/core/plugins/connectors/plugin-connectors';
import { pluginHandlers } from '@corvelane/core/plugins/handlers';
import { settleInterrupted } from '@corvelane/core/plugins/import/interrupted';
import { closePlugins, openPlugins, type Plugins } from '@corvelane/core/plugins/plugins';
import { pluginSkills } from '@corvelane/core/plugins/skills/skill-bundles';
import { skillFetch, skillMounts } from '@corvelane/core/plugins/skills/skill-mounts';
import { followWorkspace, takeGrants } from '@corvelane/core/plugins/trust/changes';
import { loadSettings } from '@corvelane/core/workspace/settings';
import { pluginConnectorIdPrefix } from '@corvelane/protocol/model/plugins/plugin-connectors';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { Service, Workspace } from '../../workspace/workspace.ts';
import type { PluginConnectors } from '../connectors/connector-services.ts';
import { IMPORT_PREVIEW_TTL_MS } from '../preview-cache.ts';
import { pluginImportHandlers } from './imports.ts';

export interface PluginService {
  readonly running: Plugins;
  /** The skills that enabled plugins ship, sorted by key. */
  skillBundles(): Promise<SkillBundle[]>;
  /** What plugins lend to the scripts of their skills. */
  readonly sandbox: PluginSandbox;
  readonly connectors: PluginConnectors;
}

/** What others wrote to extend the application, held to what the person allowed it. */
export const plugins: Service<PluginService> = {
  async start(workspace, ending) {
    const { engine, shell } = workspace;
    // First of all, so that nobody misses a package that was just being replaced.
    await settleInterrupted(engine.pluginPackages, IMPORT_PREVIEW_TTL_MS);
    const running = openPlugins(surroundingsOf(workspace));
    ending.add('the plugins', () => closePlugins(running));
    ending.add('what plugins follow', followWorkspace(running));
    shell.read('pluginGrants', (told) => takeGrants(running, told));
    shell.read('pluginWatches', ({ watches }) => running.watches.restore(watches));
    shell.read('pluginWatchSyncFailed', ({ pluginId }) =>
      running.neighbours.emitStatus(
        pluginId,
        'Its watches could not be saved on this computer, so they will not come back after a restart.',
      ),
    );
    return {
      running,
      skillBundles: () => pluginSkills(running),
      sandbox: {
        mounts: (run) => skillMounts(running, run),
        fetch: (pluginIds) => skillFetch(running, pluginIds),
      },
      // The application brings its own Node, which a session starts under this name.
      connectors: pluginConnectors(running, (command) => (command === OWN_RUNTIME ? command : findOnPath(command))),
    };
  },
  handlers: ({ plugins: { running } }) => ({ ...pluginHandlers(running), ...pluginImportHandlers(running) }),
};

function surroundingsOf({ engine, person, start, secrets, models, connectors, shell }: Workspace) {
  return {
    engine,
    driver: person,
    decisionFolder: start.pluginAuditDir,
    secretSetting: (pluginId: string, name: string) => ownEntry(secrets.current.pluginSettings, `${pluginId}:${name}`),
    ai: {
      model: async () => workspaceModel(models.registry, (await loadSettings(engine.root)).ai.defaultModel),
      prompt: async (_: string, prompt: string, signal: AbortSignal, { modelRef }: { modelRef: string }) => ({
        modelRef,
        ...(await askModel(models.registry, modelRef, prompt, signal)),
      }),
    },
    closeConnectors(pluginId: string) {
      const prefix = pluginConnectorIdPrefix(pluginId);
      void connectors.pool.invalidateWhere((id) => id.startsWith(prefix));
    },
    tellShell: shell.tell,
  };
}
