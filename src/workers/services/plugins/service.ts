import { readdir } from 'node:fs/promises';
import type { SkillBundle } from '@corvelane/agents/skills/bundle';
import type { PluginSandbox } from '@corvelane/agents/skills/skill-mount';
import { pluginMethods } from '@corvelane/protocol/ipc/contract/plugins';
import { answeredLater } from '../../workspace/answered-later.ts';
import type { Service } from '../../workspace/workspace.ts';
import type { PluginConnectors } from '../connectors/connector-services.ts';
import type { LoadedPlugins } from './loaded-plugins.ts';

export interface PluginService {
  /** Loads what runs plugins. That takes a while and most workspaces have none, so ask `ifAny` where that is enough. */
  readonly load: () => Promise<LoadedPlugins>;
  /** Null as long as no plugin is installed. */
  readonly ifAny: () => Promise<LoadedPlugins | null>;
  /** The skills that enabled plugins ship, sorted by key. */
  skillBundles(): Promise<SkillBundle[]>;
  /** What plugins lend to the scripts of their skills. */
  readonly sandbox: PluginSandbox;
  readonly connectors: PluginConnectors;
}

/** What others wrote to extend the application. */
export const plugins: Service<PluginService> = {
  start(workspace, ending) {
    const { root } = workspace.engine.pluginPackages;
    let loading: Promise<LoadedPlugins> | undefined;
    let loaded: LoadedPlugins | undefined;
    const load = (): Promise<LoadedPlugins> =>
      (loading ??= import('./loaded-plugins.ts').then(
        async ({ loadPlugins }) => (loaded = await loadPlugins(workspace, ending)),
      ));
    const isEmpty = async (): Promise<boolean> => (await readdir(root).catch(() => [])).length === 0;
    const ifAny = async (): Promise<LoadedPlugins | null> => (!loading && (await isEmpty()) ? null : load());

    // Their watches wait for what happens in the workspace.
    ifAny().catch((error: unknown) => console.error('the plugins could not be loaded', error));
    return {
      load,
      ifAny,
      skillBundles: async () => (await ifAny())?.skills.bundles() ?? [],
      sandbox: {
        mounts: async (run) => (await load()).skills.mounts(run),
        // Whoever asks has the mounts by now.
        fetch: (pluginIds) => loaded?.skills.fetch(pluginIds),
      },
      connectors: {
        listed: async () => (await ifAny())?.connectors.listed() ?? [],
        trusted: async () => (await ifAny())?.connectors.trusted() ?? [],
        stopped: async (pluginId) => (await load()).connectors.stopped(pluginId),
        launch: async (connector) => (await load()).connectors.launch(connector),
        launched: (...launch) => loaded?.connectors.launched(...launch),
        launchFailed: (...launch) => loaded?.connectors.launchFailed(...launch),
      },
    };
  },
  handlers({ plugins: { load, ifAny } }) {
    return {
      ...answeredLater(pluginMethods, async () => (await load()).handlers),
      // Windows ask for these when they open.
      'plugins.list': async () => (await ifAny())?.handlers['plugins.list']() ?? { plugins: [] },
      'plugins.editorContributes': async () =>
        (await ifAny())?.handlers['plugins.editorContributes']() ?? { plugins: [], broken: [] },
    };
  },
};
