/*
 * Gathers what the engine needs to connect, from the stored entries and the device's state. It is
 * built anew at each call, so a change reaches the engine only with the next push.
 */
import type { WorkerSecrets } from '@corvelane/shared/engine-messages';
import { EXPIRED_ENTRY, oauthStateIn, pageSecrets } from './connector-entries.ts';
import { isAllowed } from './device-state.ts';
import type { KeptConnectors } from './kept-connectors.ts';

type ForEngine = Pick<
  WorkerSecrets,
  'connectorSecrets' | 'connectorTokens' | 'connectorOrigins' | 'consentedCommands' | 'signedInConnectors'
>;

/** What the engine connects with. What renews a sign-in stays here. */
export async function connectorSecretsForEngine({ entries, device }: KeptConnectors): Promise<ForEngine> {
  const state = await device.read();
  const connectorSecrets: Record<string, string> = {};
  const connectorTokens: Record<string, string> = {};
  for (const [id, held] of entries.all()) {
    for (const [name, value] of pageSecrets(held)) connectorSecrets[`${id}:${name}`] = value;
    const { tokens } = oauthStateIn(held);
    // An expired sign-in stays stored for renewal, but its token is withheld. `keepFor` removes
    // the mark when something new is kept, and the next call includes the token again.
    if (tokens && !held.has(EXPIRED_ENTRY)) connectorTokens[id] = tokens.access_token;
  }
  return {
    connectorSecrets,
    connectorTokens,
    connectorOrigins: state.origins,
    consentedCommands: Object.entries(state.consent)
      .filter(([id]) => isAllowed(state, id))
      .map(([connectorId, { fingerprint }]) => ({ connectorId, commandHash: fingerprint })),
    signedInConnectors: Object.keys(state.signedIn).filter((id) => state.signedIn[id]),
  };
}
