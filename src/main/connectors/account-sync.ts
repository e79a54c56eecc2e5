import type { ConnectorId, MovableConnector } from '@corvelane/protocol';
import { CloudRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import { Mutex } from '@corvelane/protocol/util/mutex';
import type { ShellAccount } from '../account/open-account.ts';
import {
  forgetAccountCopies,
  keepAccountCopy,
  moveSignInsToAccount,
  openUnlessRefused,
  pullAccountConnections,
} from './account-copies.ts';
import { markConnectorExpired, type KeptConnectors } from './kept-connectors.ts';

/** Keeps this device's sign-ins and those of the person's account the same. */
export type AccountSync = ReturnType<typeof createAccountSync>;
export function createAccountSync(
  kept: KeptConnectors,
  { signedIn, connections }: Pick<ShellAccount, 'signedIn' | 'connections'>,
  changed: (ids: readonly ConnectorId[]) => Promise<void>,
) {
  const turns = new Mutex();
  let pulling: Promise<void> | undefined;

  /** Nobody waits for such work, and there is nothing that the person could do about it. */
  async function inBackground(failure: string, work: () => Promise<readonly ConnectorId[]>): Promise<void> {
    try {
      const ids = await turns.run(work);
      if (ids.length > 0) await changed(ids);
    } catch (error) {
      console.warn(`connectors: ${failure}`, error);
    }
  }

  /** Whoever asks meanwhile waits for the same one. */
  async function pull(): Promise<void> {
    if (!signedIn()) return;
    pulling ??= inBackground('the account sign-ins could not be pulled', () =>
      pullAccountConnections(kept, connections),
    ).finally(() => (pulling = undefined));
    await pulling;
  }

  return {
    pull,
    forget: (): Promise<void> =>
      inBackground('the account copies could not be cleared at sign-out', () => forgetAccountCopies(kept)),
    async move(connectors: readonly MovableConnector[]): Promise<void> {
      if (!signedIn()) return;
      await pull(); // what the account holds already comes first
      await inBackground('the sign-ins made here could not be moved into the account', async () => {
        await moveSignInsToAccount(kept, connections, connectors);
        return []; // here they are as they were
      });
    },
    /** Does something with the account first, if there is one, and then here. No other such work comes in between. */
    inTurn: <Answer>(work: (account: typeof connections | null) => Promise<Answer>): Promise<Answer> =>
      turns.run(() => work(signedIn() ? connections : null)),

    /** A connector's server has refused what we have. Only the account renews a sign-in by itself. */
    async refused(id: ConnectorId): Promise<void> {
      const copy = (await kept.device.read()).account[id];
      const renewed = copy && signedIn() ? await openUnlessRefused(connections.refresh(id, copy.updatedAt)) : null;
      if (renewed) await keepAccountCopy(kept, id, renewed);
      else markConnectorExpired(kept, id);
    },
  };
}

export const unlessNotFound = (error: unknown): void => {
  if (!(error instanceof CloudRefused && error.code === 'not_found')) throw error;
};
