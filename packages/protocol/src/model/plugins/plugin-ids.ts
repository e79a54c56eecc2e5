// What other records need of plugins. It imports no other record, so that connectors and plugins may both build on it.
import { record, z } from '../../util/schema.ts';

/** The rule for everything a plugin names: its package folder, and the commands, views and connectors within it. */
export const PLUGIN_CONTRIBUTION_ID = /^[A-Za-z0-9][A-Za-z0-9._-]*$/;
export const CONTRIBUTION_ID_SENTENCE =
  'must be letters, digits, dot, dash or underscore, starting with a letter or digit';

export const PluginContributionId = z.string().min(1).max(64).regex(PLUGIN_CONTRIBUTION_ID, CONTRIBUTION_ID_SENTENCE);
export type PluginContributionId = z.infer<typeof PluginContributionId>;

/** A plugin's identity everywhere; the id in its manifest is only shown. */
export const PluginFolderName = z.string().min(1).regex(PLUGIN_CONTRIBUTION_ID, CONTRIBUTION_ID_SENTENCE);
export type PluginFolderName = z.infer<typeof PluginFolderName>;

export const PluginDisplayName = z.string().min(1);
export type PluginDisplayName = z.infer<typeof PluginDisplayName>;

/** The normalised path of a file inside a plugin's package, or null when the path leads out of it. */
export function pluginPackageRelativePath(declared: string): string | null {
  if (declared.includes('\\') || declared.startsWith('/')) return null;
  let end = declared.length;
  while (declared[end - 1] === '/') end--;
  const path = declared.slice(0, end);
  const leavesOrBlurs = path.split('/').some((segment) => segment === '' || segment === '.' || segment === '..');
  return leavesOrBlurs ? null : path;
}

export const PACKAGE_PATH_SENTENCE = 'must name a file inside the plugin folder';
export const PluginPackagePath = z
  .string()
  .min(1)
  .refine((path) => pluginPackageRelativePath(path) !== null, PACKAGE_PATH_SENTENCE);
export type PluginPackagePath = z.infer<typeof PluginPackagePath>;

/** Control and format characters and line breaks, which could disguise a name that a person is asked to trust. */
export const INVISIBLE_CHARACTER = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/u;

export const PLUGIN_CONNECTOR_NAME_MAX = 64;

/** Present on a connector exactly when a plugin ships it. */
export const ConnectorSource = record({
  kind: z.literal('plugin'),
  // Checked here, since the folder that confines the connector's program is derived from it.
  pluginId: PluginFolderName,
  pluginName: z
    .string()
    .min(1)
    .max(PLUGIN_CONNECTOR_NAME_MAX)
    .refine((name) => !INVISIBLE_CHARACTER.test(name), 'must not contain invisible characters'),
  connectorId: PluginContributionId,
});
export type ConnectorSource = z.infer<typeof ConnectorSource>;

/** The SHA-256 digest of a package's files. */
export const PackageFingerprint = z
  .string()
  .regex(/^[0-9a-f]{64}$/, 'must be a SHA-256 digest in lowercase hexadecimal');
export type PackageFingerprint = z.infer<typeof PackageFingerprint>;
