/*
 * Checks the parts of a bundle's manifest that installing and templating rely on, and derives
 * their types from the same schemas, so the two cannot drift apart.
 */
import { McpbUserConfigValue } from '@corvelane/protocol/model/connectors/connectors';
import { openRecord, record, z } from '@corvelane/protocol/util/schema';

/**
 * Platform overrides use this with every field optional, so a system can replace args alone and
 * keep the general command.
 */
const ServerLaunch = record({
  command: z.string().min(1),
  args: z.array(z.string()).optional(),
  env: z.record(z.string(), z.string()).optional(),
});
export type ServerLaunch = z.infer<typeof ServerLaunch>;

/**
 * A default fills in where the person gave no value; a sensitive setting reaches the template as a
 * placeholder.
 */
const ConfigField = openRecord({
  type: z.string(),
  required: z.boolean().optional(),
  sensitive: z.boolean().optional(),
  default: McpbUserConfigValue.optional(),
});

/** What we need of the "manifest.json" in a bundle. */
export const BundleManifest = record({
  name: z.string().min(1),
  version: z.string().min(1),
  display_name: z.string().optional(),
  server: record({
    type: z.string().min(1),
    mcp_config: ServerLaunch.extend({
      /** By the system that they are for. */
      platform_overrides: z.record(z.string(), ServerLaunch.partial()).optional(),
    }).optional(),
  }),
  user_config: z.record(z.string(), ConfigField).default({}),
});
export type BundleManifest = z.infer<typeof BundleManifest>;

export type UserConfig = Readonly<Record<string, McpbUserConfigValue>>;
