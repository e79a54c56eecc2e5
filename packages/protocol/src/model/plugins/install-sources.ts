// Where each installed plugin and theme came from, so that updates can be offered.
import { record, z } from '../../util/schema.ts';
import { PluginFolderName } from './plugin-ids.ts';
import { ThemeFolderName } from './themes.ts';

/** The source as the person gave it: a repository's address or a folder. */
export const InstallSource = z.string().min(1);
export type InstallSource = z.infer<typeof InstallSource>;

export const InstallSourcesFile = record({
  formatVersion: z.literal(1),
  plugins: z.record(PluginFolderName, InstallSource),
  themes: z.record(ThemeFolderName, InstallSource),
});
export type InstallSourcesFile = z.infer<typeof InstallSourcesFile>;

export const PluginInstallSource = record({ id: PluginFolderName, source: InstallSource });
export type PluginInstallSource = z.infer<typeof PluginInstallSource>;

export const ThemeInstallSource = record({ name: ThemeFolderName, source: InstallSource });
export type ThemeInstallSource = z.infer<typeof ThemeInstallSource>;
