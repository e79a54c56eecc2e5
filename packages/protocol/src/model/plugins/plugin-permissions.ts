// What a plugin asks to be allowed, and what approving it gives.
import { record, z } from '../../util/schema.ts';
import { namesNonPublicAddress, parseLocalAddress } from '../network/addresses.ts';

/** Only the page that the person is editing, or every page. */
export const PluginScopeKind = z.enum(['current-page', 'workspace']);
export type PluginScopeKind = z.infer<typeof PluginScopeKind>;

/** A permission widens when the rank of its kind grows. */
export const scopeKindRank = (kind: PluginScopeKind): number => PluginScopeKind.options.indexOf(kind);

export const PluginScope = z.discriminatedUnion('kind', [
  record({ kind: z.literal('current-page') }),
  record({ kind: z.literal('workspace') }),
]);
export type PluginScope = z.infer<typeof PluginScope>;

export const PluginPermissionId = z.enum(['read', 'edit', 'delete', 'ai', 'network', 'storage']);
export type PluginPermissionId = z.infer<typeof PluginPermissionId>;

/** "editor", changing a page's text as the person types, follows from the manifest's editor script. */
export const PluginCapabilityId = z.enum([...PluginPermissionId.options, 'editor']);
export type PluginCapabilityId = z.infer<typeof PluginCapabilityId>;

export const ANY_WEBSITE = '*';
const LABEL = '[A-Za-z0-9](?:[A-Za-z0-9-]*[A-Za-z0-9])?';
const DOMAIN = new RegExp(`^(?:\\*|(?:\\*\\.)?${LABEL}(?:\\.${LABEL})*(?::\\d+)?)$`);
const withoutPort = (domain: string): string => domain.replace(/:\d+$/, '');

const PluginDomain = z
  .string()
  .min(1)
  .regex(DOMAIN, 'must be a hostname, optionally *.-prefixed or :port-suffixed, or the bare * wildcard')
  .refine(
    (domain) => !namesNonPublicAddress(withoutPort(domain)),
    'a local address belongs in localAddresses, not domains',
  );

const PluginLocalAddress = z
  .string()
  .refine(
    (entry) => parseLocalAddress(entry) !== null,
    'must be localhost, a loopback, private, CGNAT or unique-local IP, or a hostname, optionally :port-suffixed',
  );

export const PluginNetworkPermission = record({
  domains: z.array(PluginDomain).min(1).optional(),
  localAddresses: z.array(PluginLocalAddress).min(1).optional(),
  /** Any website could receive the workspace's content, so the author has to say why. */
  reasoning: z.string().min(1).optional(),
})
  .refine(
    ({ domains, localAddresses }) => domains !== undefined || localAddresses !== undefined,
    'network names domains, localAddresses or both',
  )
  .refine(
    ({ domains, reasoning }) => !domains?.includes(ANY_WEBSITE) || reasoning !== undefined,
    'a wildcard domain requires a written reasoning',
  );
export type PluginNetworkPermission = z.infer<typeof PluginNetworkPermission>;

const Declared = record({
  read: PluginScopeKind.optional(),
  edit: PluginScopeKind.optional(),
  delete: PluginScopeKind.optional(),
  ai: z.literal(true).optional(),
  network: PluginNetworkPermission.optional(),
  storage: z.literal(true).optional(),
});

/** `optional` holds what the plugin can use but does not need. */
export const PluginPermissions = Declared.extend({ optional: Declared.optional() }).refine(
  ({ optional = {}, ...required }) =>
    PluginPermissionId.options.every((id) => optional[id] === undefined || required[id] === undefined),
  'optional may not repeat a required capability',
);
export type PluginPermissions = z.infer<typeof PluginPermissions>;

export const PluginGrantedCapabilities = Declared.extend({
  read: PluginScope.optional(),
  edit: PluginScope.optional(),
  delete: PluginScope.optional(),
});
export type PluginGrantedCapabilities = z.infer<typeof PluginGrantedCapabilities>;

/** What approving the declarations gives; optional permissions are not granted with them. */
export function grantedCapabilitiesOf(permissions: PluginPermissions): PluginGrantedCapabilities {
  const granted: PluginGrantedCapabilities = {};
  for (const id of ['read', 'edit', 'delete'] as const) {
    const kind = permissions[id];
    if (kind) granted[id] = { kind };
  }
  if (permissions.ai) granted.ai = true;
  if (permissions.network) granted.network = permissions.network;
  if (permissions.storage) granted.storage = true;
  return granted;
}
