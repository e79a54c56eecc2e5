// What a preview finds before themes or plugins are imported.
import { PackageFingerprint } from '../model/plugins/plugin-ids.ts';
import { PluginPermissions } from '../model/plugins/plugin-permissions.ts';
import { record, z } from '../util/schema.ts';

const sentences = z.array(z.string());

/** In plain language: what a plugin may do, may not do, and adds. */
export const InstallSheetSchema = record({ can: sentences, cannot: sentences, adds: sentences });

export const ThemeImportEntry = record({
  name: z.string(),
  label: z.string(),
  type: z.enum(['light', 'dark']),
  hasCss: z.boolean(),
  /** An installed theme of that name would be replaced. */
  replaces: z.boolean(),
  error: z.string().optional(),
});
export type ThemeImportEntry = z.infer<typeof ThemeImportEntry>;

/** An unreadable manifest leaves only the error, and no fingerprint to approve. */
export const PluginImportEntry = record({
  id: z.string(),
  name: z.string(),
  version: z.string(),
  description: z.string(),
  replaces: z.boolean(),
  sheet: InstallSheetSchema.optional(),
  permissions: PluginPermissions.optional(),
  fingerprint: PackageFingerprint.optional(),
  error: z.string().optional(),
});
export type PluginImportEntry = z.infer<typeof PluginImportEntry>;
