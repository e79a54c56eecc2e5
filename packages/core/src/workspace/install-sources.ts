/*
 * Keeps a JSON file with two maps, one for plugins and one for themes, from a package's name to
 * the text that says where it came from. Recording and forgetting run inside the store's update
 * and work on the content it hands them; listing only reads, and leaves out names whose package is
 * not installed at that moment.
 */
import {
  InstallSourcesFile,
  type PluginInstallSource,
  type ThemeInstallSource,
} from '@corvelane/protocol/model/plugins/install-sources';
import { versionedJsonStore } from '@corvelane/storage';

/** Tells whether a package of that name is installed; a `FolderStore` over the packages does. */
interface InstalledFolders {
  exists(name: string): Promise<boolean>;
}

type Kind = 'plugins' | 'themes';

interface InstallSources {
  plugins: PluginInstallSource[];
  themes: ThemeInstallSource[];
}

export interface InstallSourceStore {
  recordPlugin(name: string, source: string): Promise<void>;
  recordTheme(name: string, source: string): Promise<void>;
  forgetPlugin(name: string): Promise<void>;
  forgetTheme(name: string): Promise<void>;
  list(): Promise<InstallSources>;
}

/** Remembers where each installed plugin and theme came from. */
export function installSourceStore(filePath: string, installed: Record<Kind, InstalledFolders>): InstallSourceStore {
  const store = versionedJsonStore({
    filePath,
    schema: InstallSourcesFile,
    format: { key: 'formatVersion', version: 1 },
    fresh: () => ({ formatVersion: 1 as const, plugins: {}, themes: {} }),
  });

  // A second record under the same name replaces the first; the spreads carry over the other names
  // and the other kind.
  const record = (kind: Kind, name: string, source: string): Promise<void> =>
    store.update((file) => ({ write: { ...file, [kind]: { ...file[kind], [name]: source } }, result: undefined }));

  const forget = (kind: Kind, name: string): Promise<void> =>
    store.update((file) => {
      // A plain lookup would find a name such as "constructor" on the prototype. Answering without
      // `write` leaves the file as it is.
      if (!Object.hasOwn(file[kind], name)) return { result: undefined };
      const others = Object.fromEntries(Object.entries(file[kind]).filter(([key]) => key !== name));
      return { write: { ...file, [kind]: others }, result: undefined };
    });

  /** A missing folder may be on its way back through a folder sync, so its record stays in the file. */
  async function present(kind: Kind, sources: Record<string, string>): Promise<[name: string, source: string][]> {
    const entries = Object.entries(sources);
    const there = await Promise.all(entries.map(([name]) => installed[kind].exists(name)));
    // Promise.all answers in the order of its input, so `there[index]` belongs to
    // `entries[index]`.
    return entries.filter((_, index) => there[index]);
  }

  return {
    recordPlugin: (name, source) => record('plugins', name, source),
    recordTheme: (name, source) => record('themes', name, source),
    forgetPlugin: (name) => forget('plugins', name),
    forgetTheme: (name) => forget('themes', name),
    async list() {
      const file = await store.read();
      const plugins = await present('plugins', file.plugins);
      const themes = await present('themes', file.themes);
      return {
        plugins: plugins.map(([id, source]) => ({ id, source })),
        themes: themes.map(([name, source]) => ({ name, source })),
      };
    },
  };
}
