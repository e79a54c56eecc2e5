// A plugin runs only with what the person approved on this device, for exactly the package they saw.
import { record, z } from '../../util/schema.ts';
import { PackageFingerprint } from './plugin-ids.ts';
import { PluginGrantedCapabilities, PluginPermissions } from './plugin-permissions.ts';

export const PluginEnvironment = z.string().regex(/^(?:cloud|device:.+)$/s, 'environment must be device:<id> or cloud');
export type PluginEnvironment = z.infer<typeof PluginEnvironment>;

export const PluginGrant = record({
  pluginId: z.string().min(1),
  fingerprint: PackageFingerprint,
  userId: z.string().min(1),
  workspaceId: z.string().min(1),
  environment: PluginEnvironment,
  capabilities: PluginGrantedCapabilities,
  formatVersion: z.literal(1),
});
export type PluginGrant = z.infer<typeof PluginGrant>;

export const PluginGrantEntry = record({
  grant: PluginGrant,
  /** What a later package's permissions are compared with; the live grant may already be that of a newer package. */
  approvedPermissions: PluginPermissions.optional(),
  /** The approved package had an editor script, for which it has no permission of its own. */
  editsWhileTyping: z.literal(true).optional(),
});
export type PluginGrantEntry = z.infer<typeof PluginGrantEntry>;

export const PLUGIN_GRANT_STORE_VERSION = 2;

export const PluginGrantStoreFile = record({
  formatVersion: z.literal(PLUGIN_GRANT_STORE_VERSION),
  /** At most one for each plugin. */
  grants: z.array(PluginGrantEntry),
  /** The plugins that the person switched off. */
  disabled: z.array(z.string()).default([]),
  /** The folders in which plugins are being developed. */
  development: z.array(record({ pluginId: z.string().min(1), folder: z.string().min(1) })).default([]),
});
export type PluginGrantStoreFile = z.infer<typeof PluginGrantStoreFile>;

/** Lets one plugin's editor script change the text of one page while the person types. */
export const PluginEditorLease = record({
  pluginId: z.string().min(1),
  page: z.string().min(1),
  capabilities: z.tuple([z.literal('editor')]),
  issuedAt: z.string().min(1),
});
export type PluginEditorLease = z.infer<typeof PluginEditorLease>;

/** What made a plugin run. */
export const PluginInvocationKind = z.enum(['command', 'view', 'watch']);
export type PluginInvocationKind = z.infer<typeof PluginInvocationKind>;

function hasCycle(value: unknown, ancestors = new Set<unknown>()): boolean {
  if (typeof value !== 'object' || value === null) return false;
  if (ancestors.has(value)) return true;
  ancestors.add(value);
  const found = Object.values(value).some((child) => hasCycle(child, ancestors));
  ancestors.delete(value);
  return found;
}

/** What one plugin passes to another's export: any value that can be written as JSON. */
export const PluginExportArgs = z
  .unknown()
  .refine((value) => !hasCycle(value), { message: 'must not contain a cycle', abort: true })
  .pipe(z.json());
export type PluginExportArgs = z.infer<typeof PluginExportArgs>;
