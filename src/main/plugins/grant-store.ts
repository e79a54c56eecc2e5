import { namesNonPublicAddress } from '@corvelane/protocol/model/network/addresses';
import {
  PLUGIN_GRANT_STORE_VERSION,
  PluginGrantStoreFile,
  type PluginGrantEntry,
} from '@corvelane/protocol/model/plugins/plugin-grants';
import type { PluginNetworkPermission } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginRebindNotice } from '@corvelane/protocol/ipc/plugin-notices';
import { record, z } from '@corvelane/protocol/util/schema';
import { versionedJsonStore } from '@corvelane/storage/versioned-store';

/** What the person allowed plugins on this computer, in whichever workspace is open. */
interface GrantStore {
  read(): Promise<PluginGrantStoreFile>;
  /** Takes the place of an earlier approval. */
  grant(entry: PluginGrantEntry): Promise<void>;
  revoke(pluginId: string): Promise<void>;
  setDisabled(pluginId: string, disabled: boolean): Promise<void>;
  /** False when the person has decided otherwise since the engine looked. */
  rebind(notice: PluginRebindNotice): Promise<boolean>;
}

export function grantStore(filePath: string): GrantStore {
  const store = versionedJsonStore({
    filePath,
    schema: PluginGrantStoreFile,
    format: { key: 'formatVersion', version: PLUGIN_GRANT_STORE_VERSION, upgrades: { 1: fromVersion1 } },
    fresh: (): PluginGrantStoreFile => ({
      formatVersion: PLUGIN_GRANT_STORE_VERSION,
      grants: [],
      disabled: [],
      development: [],
    }),
  });
  const change = (changed: (file: PluginGrantStoreFile) => Partial<PluginGrantStoreFile>): Promise<void> =>
    store.update((file) => ({ write: { ...file, ...changed(file) }, result: undefined }));
  const isOf =
    (pluginId: string) =>
    ({ grant }: PluginGrantEntry): boolean =>
      grant.pluginId === pluginId;

  return {
    read: () => store.read(),
    grant: (entry) =>
      change(({ grants, disabled }) => {
        const { pluginId, workspaceId } = entry.grant;
        const others = grants.filter((other) => !isOf(pluginId)(other));
        const before = grants.find(isOf(pluginId))?.grant;
        // What was switched off was another plugin of that name.
        const isOther = before?.workspaceId !== workspaceId;
        return { grants: [...others, entry], ...(isOther && { disabled: without(disabled, pluginId) }) };
      }),
    revoke: (pluginId) =>
      change(({ grants, disabled }) => ({
        grants: grants.filter((entry) => !isOf(pluginId)(entry)),
        disabled: without(disabled, pluginId),
      })),
    setDisabled: (pluginId, isDisabled) =>
      change(({ disabled }) => ({ disabled: [...without(disabled, pluginId), ...(isDisabled ? [pluginId] : [])] })),
    rebind: ({ pluginId, expectedPriorFingerprint, fingerprint, approvedPermissions, editsWhileTyping }) =>
      store.update((file) => {
        const entry = file.grants.find(isOf(pluginId));
        if (entry?.grant.fingerprint !== expectedPriorFingerprint) return { result: false };
        const rebound = {
          grant: { ...entry.grant, fingerprint },
          ...(approvedPermissions && { approvedPermissions }),
          ...(editsWhileTyping && { editsWhileTyping }),
        };
        const grants = file.grants.map((other) => (other === entry ? rebound : other));
        return { write: { ...file, grants }, result: true };
      }),
  };
}

const without = (ids: readonly string[], pluginId: string): string[] => ids.filter((id) => id !== pluginId);

const Network = record({ domains: z.array(z.string()).optional() })
  .loose()
  .optional();
const Holder = record({ network: Network }).loose();
const Version1 = record({
  grants: z.array(
    record({
      grant: record({ capabilities: Holder }).loose(),
      approvedPermissions: Holder.extend({ optional: Holder.optional() }).loose().optional(),
    }).loose(),
  ),
}).loose();
type Holding = z.infer<typeof Holder>;

/** There, addresses of the person's own network stood among the domains. */
function fromVersion1(document: Record<string, unknown>): Record<string, unknown> {
  const { grants, ...rest } = Version1.parse(document);
  return {
    ...rest,
    grants: grants.map(({ grant, approvedPermissions: approved, ...entry }) => ({
      ...entry,
      grant: { ...grant, capabilities: localApart(grant.capabilities) },
      ...(approved && {
        approvedPermissions: {
          ...localApart(approved),
          ...(approved.optional && { optional: localApart(approved.optional) }),
        },
      }),
    })),
  };
}

function localApart(holder: Holding): Holding {
  const isLocal = (domain: string): boolean => namesNonPublicAddress(domain.replace(/:\d+$/, ''));
  const { domains = [], ...network } = holder.network ?? {};
  const localAddresses = domains.filter(isLocal).map((domain) => domain.toLowerCase());
  if (localAddresses.length === 0) return holder;
  const others = domains.filter((domain) => !isLocal(domain));
  return {
    ...holder,
    network: {
      ...network,
      localAddresses,
      ...(others.length > 0 && { domains: others }),
    } satisfies PluginNetworkPermission,
  };
}
