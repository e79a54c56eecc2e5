import { hostname } from 'node:os';
import type { AccountState } from '@corvelane/shared/bridge/account';
import type { DeviceSession } from '@corvelane/shared/engine-messages';
import { createAccount } from './account.ts';
import { createCloudClients } from './cloud-clients.ts';
import type { SessionClientOptions } from './session-client.ts';

/** The person's account as the parts of the shell use it. */
export type ShellAccount = ReturnType<typeof openAccount>;
export function openAccount(options: SessionClientOptions, accountChanged: (state: AccountState) => void) {
  const { account: client, settings, connections, session } = createCloudClients(options);
  const account = createAccount(client, hostname(), accountChanged);
  return {
    ...account,
    signedIn: client.hasCredential,
    settings,
    connections,
    /** Null while nobody is signed in; read it for each request. */
    cloudSession(): DeviceSession | null {
      const held = session();
      const user = account.user();
      return held && user && { ...held, userId: user.id };
    },
  };
}
