import { join } from 'node:path';
import { APP_DIR } from '@corvelane/core/workspace/app-folder';
import {
  PluginUiStoreFile,
  sameHeaderIcon,
  type PluginHeaderIconRef,
} from '@corvelane/protocol/model/plugins/plugin-header-icons';
import { versionedJsonStore } from '@corvelane/storage/versioned-store';
import type { OpenWorkspace } from '../workspace/recent.ts';

/** Which icons of plugins the person took out of a workspace's header. */
interface HeaderIcons {
  hidden(): Promise<PluginHeaderIconRef[]>;
  setHidden(icon: PluginHeaderIconRef, hidden: boolean): Promise<void>;
}

/** Those of the workspace that is open; nothing while there is none. */
export function headerIconsOf(workspace: OpenWorkspace): () => HeaderIcons | null {
  let known: { path: string; icons: HeaderIcons } | null = null;
  return () => {
    const { path } = workspace;
    if (path === null) return null;
    if (known?.path !== path) known = { path, icons: headerIcons(path) };
    return known.icons;
  };
}

function headerIcons(workspace: string): HeaderIcons {
  const store = versionedJsonStore({
    filePath: join(workspace, APP_DIR, 'plugin-ui.json'),
    schema: PluginUiStoreFile,
    format: { key: 'formatVersion', version: 1 },
    fresh: (): PluginUiStoreFile => ({ formatVersion: 1, hiddenHeaderIcons: [] }),
  });
  return {
    hidden: async () => (await store.read()).hiddenHeaderIcons,
    setHidden: (icon, hidden) =>
      store.update((file) => {
        const others = file.hiddenHeaderIcons.filter((other) => !sameHeaderIcon(other, icon));
        const isHidden = others.length < file.hiddenHeaderIcons.length;
        if (isHidden === hidden) return { result: undefined };
        return { write: { ...file, hiddenHeaderIcons: hidden ? [...others, icon] : others }, result: undefined };
      }),
  };
}
