import { setTimeout as pause } from 'node:timers/promises';
import type { ConnectorSecrets } from '@corvelane/agents/connectors/sessions/secrets';
import type { Connector } from '@corvelane/protocol';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { ConnectorExpiredMessage } from '@corvelane/shared/engine-messages';
import type { Secrets } from '../../shell/secrets.ts';

/** How long the shell may take to renew a sign-in through the person's account. */
const RENEWAL_MS = 5_000;

/** What the shell told last, as far as connectors use it. */
export const shellSecrets = (secrets: Secrets): ConnectorSecrets => ({
  get: (id, name) => ownEntry(secrets.current.connectorSecrets, `${id}:${name}`),
  accessToken: (id) => ownEntry(secrets.current.connectorTokens, id),
  origin: (id) => ownEntry(secrets.current.connectorOrigins, id),
  signedIn: (id) => secrets.current.signedInConnectors.includes(id),
  consented: (id, hash) =>
    secrets.current.consentedCommands.some(
      ({ connectorId, commandHash }) => connectorId === id && commandHash === hash,
    ),
});

/** Tells the shell that a server refused what we have, and waits a moment for something better. */
export const tellRefused =
  (secrets: Secrets, tellShell: (message: ConnectorExpiredMessage) => void, renewalMs = RENEWAL_MS) =>
  async ({ id, auth }: Connector): Promise<void> => {
    if (auth === 'none') return;
    const renewed = Promise.withResolvers<void>();
    // The shell sends its secrets anew whatever comes of it.
    const stop = secrets.changed.on(() => renewed.resolve());
    tellShell({ type: 'connector.expired', id });
    await Promise.race([renewed.promise, pause(renewalMs, undefined, { ref: false })]);
    stop();
  };
