// A plugin is a folder of the workspace's plugin store with a manifest and the files that it names.
import { manifestProblem } from '../../util/manifest-problem.ts';
import { record, z } from '../../util/schema.ts';
import { PluginContributes } from './plugin-contributions.ts';
import { PackageFingerprint, PluginDisplayName, PluginPackagePath } from './plugin-ids.ts';
import { PluginPermissions } from './plugin-permissions.ts';

export const SemverString = z.string().regex(/^\d+\.\d+\.\d+$/, 'must be MAJOR.MINOR.PATCH');
export type SemverString = z.infer<typeof SemverString>;

export const PluginManifest = record({
  /** Shown and compared; the package folder's name is the identity. */
  id: z.string().regex(/^[a-z0-9][a-z0-9-]*$/, 'must be a lowercase slug'),
  name: PluginDisplayName,
  version: SemverString,
  description: z.string().min(1),
  author: record({ name: z.string().min(1), url: z.string().optional() }),
  minAppVersion: SemverString,
  /** The version of the plugin interface that the plugin is written for. */
  corvelaneApi: z.literal(1),
  permissions: PluginPermissions.optional(),
  /** A script for the sandbox, and one that runs beside the page editor. */
  extension: record({ main: PluginPackagePath, editor: PluginPackagePath }).partial().optional(),
  contributes: PluginContributes.optional(),
  /** Package folders that each hold a skill. */
  skills: z.array(z.string().min(1)).optional(),
  /** Package files that each hold a connector's definition. */
  connectors: z.array(PluginPackagePath).optional(),
  /** A package folder that holds a theme. */
  theme: z.string().optional(),
});
export type PluginManifest = z.infer<typeof PluginManifest>;

export const FIELD_SENTENCES: Readonly<Record<string, string>> = {
  'permissions.read': 'permissions.read must name a scope',
  'permissions.edit': 'permissions.edit must name a scope',
  'permissions.delete': 'permissions.delete must name a scope',
};

/** Why a decoded file is no plugin manifest, or null when it is one. */
export const manifestError = (value: unknown): string | null => manifestProblem(PluginManifest, value, FIELD_SENTENCES);

export const PluginStatusCode = z.enum([
  'not-enabled-here',
  'enabled',
  'disabled',
  'disabled-session-errors',
  /** The package changed since it was approved and asks for nothing more. */
  'stopped-files-changed',
  /** The package changed and asks for more. */
  'update-needs-approval',
  'broken-manifest',
  'broken-package',
]);
export type PluginStatusCode = z.infer<typeof PluginStatusCode>;
export const PluginStoppedCode = PluginStatusCode.exclude(['enabled']);
export type PluginStoppedCode = z.infer<typeof PluginStoppedCode>;

/** Of a plugin on this device, in words too. */
export const PluginStatus = record({
  code: PluginStatusCode,
  sentence: z.string(),
  /** The sentences for what an update newly asks for. */
  added: z.array(z.string()).optional(),
});
export type PluginStatus = z.infer<typeof PluginStatus>;

export const PluginRow = record({
  /** The package folder's name, by which every request names the plugin. */
  name: z.string(),
  manifest: PluginManifest.optional(),
  /** Why the manifest or the package could not be read. */
  error: z.string().optional(),
  fingerprint: z.string().optional(),
  /** What the grant on this device approved; another one than `fingerprint` once the package changes. */
  approvedFingerprint: PackageFingerprint.optional(),
  status: PluginStatus.optional(),
  /** One of its connectors runs as a program on the computer, outside the plugin sandbox. */
  runsProgram: z.boolean().optional(),
});
export type PluginRow = z.infer<typeof PluginRow>;
