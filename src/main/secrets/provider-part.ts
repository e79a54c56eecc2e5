/*
 * Answers the page's requests about provider keys and addresses, and supplies the same values to
 * the rest of the application through "secrets". Both changing channels follow one order: store,
 * push the secrets, then read back what now holds. If storing throws, nothing is pushed.
 */
import { baseUrlOf } from '../files/provider-urls.ts';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { PROFILE_ENV, providerKeys, readSecret, type ProviderProfile } from './provider-keys.ts';
import { serverAddress } from './server-address.ts';

/** The person's keys and addresses for model providers. The page learns whether there is a key, never the key. */
export function providerPart(shell: Shell): ShellPart {
  const {
    vault,
    providerUrls,
    account: { user },
    pushSecrets,
  } = shell;
  const stateOf = ({ id, envVar, account }: ProviderProfile) => {
    // A profile paid by the account is ready once someone is signed in, so neither the vault nor
    // the environment is asked.
    if (account) return { id, configured: user() !== null, source: 'none' as const, account };
    const { key, source } = readSecret(vault, id);
    const baseUrl = baseUrlOf(providerUrls, id);
    // A server of the person's own needs an address, and not always a key.
    const configured = id === 'custom' ? baseUrl !== '' : key !== null;
    return { id, configured, source, ...(envVar && { envVar }), ...(baseUrl && { baseUrl }) };
  };
  return {
    secrets: () => ({ providerKeys: providerKeys(vault), providerBaseUrls: providerUrls.read() }),
    channels(wire) {
      handleIpc(wire, 'provider.state', () => ({
        canPersist: vault.canPersist(),
        locked: vault.isLocked(),
        profiles: PROFILE_ENV.map(stateOf),
      }));
      handleIpc(wire, 'keychain.open', () => shell.openKeychain());
      handleIpc(wire, 'secret.set', async (profileId, key) => {
        const storedIn = vault.save(profileId, key);
        await pushSecrets();
        // Read again rather than taken from the saved text, because the environment comes first:
        // with OPENAI_API_KEY set, clearing the stored key gives storedIn "none" but still
        // configured true.
        return { configured: readSecret(vault, profileId).key !== null, storedIn };
      });
      handleIpc(wire, 'provider.setBaseUrl', async (profileId, baseUrl) => {
        providerUrls.write(profileId, serverAddress(baseUrl));
        await pushSecrets();
        return { baseUrl: baseUrlOf(providerUrls, profileId) };
      });
    },
  };
}
