// What the account holds beside sessions and settings: its workspaces, and keys for model providers.
import { WorkspaceList } from '@corvelane/protocol/model/cloud/cloud-feed';
import type { CloudCredential } from '@corvelane/protocol/model/cloud/cloud-requests';
import { newCommandId, WorkspaceReceipt } from '@corvelane/protocol/model/cloud/cloud-resources';
import { ProviderKeyList, ProviderKeyMeta } from '@corvelane/protocol/model/cloud/cloud-runs';
import type { CloudKeyProvider, WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { type CloudCall, cloudCalls, NO_ANSWER } from './request.ts';

export function cloudWorkspacesApi(credential: CloudCredential) {
  const calls = cloudCalls(credential);
  // Every change carries version 1 and a command id made anew in each call, so calling `create`
  // twice with one name sends two separate commands. The fields are spread last, so a field named
  // `version` or `commandId` would replace the value set here.
  const command = (path: string, method: CloudCall['method'], fields: object = {}): Promise<WorkspaceReceipt> =>
    calls(path, { method, body: { version: 1, commandId: newCommandId(), ...fields } }, WorkspaceReceipt);
  return {
    list: () => calls('/api/workspaces', { method: 'GET' }, WorkspaceList),
    // The cloud picks the id, so it is read from the receipt; rename and delete wait for theirs
    // and drop it.
    create: async (name: string): Promise<WorkspaceId> =>
      (await command('/api/workspaces', 'POST', { name })).workspaceId,
    rename: async (id: WorkspaceId, name: string): Promise<void> => {
      await command(`/api/workspaces/${id}/rename`, 'POST', { name });
    },
    delete: async (id: WorkspaceId): Promise<void> => {
      await command(`/api/workspaces/${id}`, 'DELETE');
    },
  };
}

/** The account never gives a key back. */
export function cloudProviderKeysApi(credential: CloudCredential) {
  const calls = cloudCalls(credential);
  const keys = '/api/settings/provider-keys';
  return {
    list: async (): Promise<ProviderKeyMeta[]> => (await calls(keys, { method: 'GET' }, ProviderKeyList)).keys,
    // The path names the provider alone and the key goes in the body. The result is what the
    // answer holds as `ProviderKeyMeta`.
    put: (provider: CloudKeyProvider, key: string) =>
      calls(`${keys}/${provider}`, { method: 'PUT', body: { version: 1, key } }, ProviderKeyMeta),
    // The empty object still goes out as a JSON body.
    remove: (provider: CloudKeyProvider) => calls(`${keys}/${provider}`, { method: 'DELETE', body: {} }, NO_ANSWER),
  };
}
