/*
 * Answers the windows' requests to connect, disconnect, inspect and configure connectors. Secrets
 * live in `entries` and the account's copies, everything else in the device's state file.
 * `connectionState` also fills `told`, where later requests look up a name or an address that the
 * window does not send again. Disconnecting and setting a secret do their work within
 * `sync.inTurn`, and once that has succeeded, `changed` hands the new secrets to the engine and
 * tells the page.
 */
import type { Wire } from '@corvelane/desktop';
import type { ConnectorId, MovableConnector } from '@corvelane/protocol';
import { connectorCallbackUrl } from '@corvelane/protocol/model/connectors/oauth-client';
import type { ConnectorAuthSummary } from '@corvelane/shared/bridge/connectors';
import { accountProblem } from '../account/account-problem.ts';
import type { ShellAccount } from '../account/open-account.ts';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { CloudEndpoints } from '../start/cloud-endpoints.ts';
import { noteCopy } from './account-copies.ts';
import { type AccountSync, unlessNotFound } from './account-sync.ts';
import { removeBundle, type BundleHost } from './bundles/place.ts';
import { connectionState } from './connection-state.ts';
import { OWN_APP_ENTRY, pageSecrets } from './connector-entries.ts';
import { askForConsent, type ConsentPrompt } from './consent.ts';
import { isAllowed } from './device-state.ts';
import { forgetConnectors, forgetSecrets, isKeptFor, keepFor, receiverOf } from './kept-connectors.ts';
import { connectOAuth } from './sign-in/connect-oauth.ts';
import { connectThroughAccount } from './sign-in/connect-through-account.ts';

interface ConnectorIpcHost extends BundleHost {
  readonly account: Pick<ShellAccount, 'signedIn' | 'connections'>;
  readonly sync: AccountSync;
  readonly endpoints: Pick<CloudEndpoints, 'api'>;
  readonly changed: (ids: readonly ConnectorId[], options?: { raise?: boolean }) => Promise<void>;
  /** Answers whether it could. */
  readonly openBrowser: (address: string) => Promise<boolean>;
  readonly confirm: (prompt: ConsentPrompt) => Promise<boolean>;
}

/** Answers what windows ask of the shell about connectors. */
export function connectorIpc(wire: Pick<Wire, 'answer'>, host: ConnectorIpcHost): void {
  const { kept, account, sync, endpoints, changed, pushSecrets, connectorsDir, openBrowser, confirm } = host;
  const { entries, device } = kept;
  /** As the window told last: the pages themselves are the engine's. */
  const told = new Map<ConnectorId, ConnectorAuthSummary>();

  handleIpc(wire, 'connector.accountRedirectUrl', () => ({ url: connectorCallbackUrl(endpoints.api) }));

  handleIpc(wire, 'connector.connect', async ({ id, url, auth }) => {
    // Other kinds of `auth` have no sign-in to go through, so the answer is ok with nothing stored
    // and nobody told.
    if (auth !== 'oauth' && auth !== 'own-app') return { ok: true as const };
    const target = { id, url, auth, name: told.get(id)?.name };
    const result = await (account.signedIn()
      ? connectThroughAccount(target, account.connections, { kept, openBrowser })
      : connectOAuth(target, { kept, openBrowser }));
    if (result.ok) await changed([id], { raise: true }); // the person is in the browser
    return result;
  });

  handleIpc(wire, 'connector.disconnect', async ({ id, removed }) => {
    const isIt = (each: ConnectorId): boolean => each === id;
    // The account's copy goes first. An error that `unlessNotFound` lets through ends the turn
    // before anything local is forgotten, so the person can try again from an unchanged state.
    // Without `connections` the whole chain is skipped, its `catch` included.
    const problem = await sync.inTurn(async (connections) => {
      try {
        await connections?.remove(id).catch(unlessNotFound);
      } catch (error) {
        return accountProblem(error);
      }
      if (removed) await forgetConnectors(kept, isIt);
      else await forgetSecrets(kept, isIt);
      // `forgetSecrets` leaves `signedIn` as it is, so the mark has to go here. After
      // `forgetConnectors` it is gone already, and `change` then finds nothing to write.
      await device.change(({ signedIn }) => {
        delete signedIn[id];
      });
      return null;
    });
    if (problem) return { error: problem };
    if (removed) await removeBundle(connectorsDir, id);
    await changed([id]);
    return {};
  });

  handleIpc(wire, 'connector.connectionState', async ({ connectors }) => {
    // Summaries are overwritten but not dropped: a connector missing from this request keeps the
    // one told before.
    for (const connector of connectors) told.set(connector.id, connector);
    const all = entries.all();
    let state = await device.read();
    // Such as a sign-in that the account brought, which does not say what it is for.
    const nobodysYet = connectors.filter(({ id }) => all.has(id) && state.origins[id] === undefined);
    if (nobodysYet.length > 0) {
      // `??=` keeps a receiver that was recorded between the read above and this change. A
      // connector without a `url` gets the mark that `receiverOf` gives to programs on this
      // device.
      await device.change(({ origins }) => {
        for (const { id, url } of nobodysYet) origins[id] ??= receiverOf(url);
      });
      // The engine gets `origins` together with the secrets, so new ones have to be pushed. The
      // state is then read again, or the answer below would rest on the old origins.
      await pushSecrets();
      state = await device.read();
    }
    return Object.fromEntries(
      connectors.map((each) => {
        const connection = connectionState(each, entries.of(each.id), state);
        // `allowed` is present only when true, since spreading `false` adds no key.
        return [each.id, { ...connection, ...(isAllowed(state, each.id) && { allowed: true as const }) }];
      }),
    );
  });

  handleIpc(wire, 'connector.moveToAccount', async ({ connectors }) => {
    const state = await device.read();
    const addressOf = (connector: MovableConnector) => ('url' in connector ? connector : told.get(connector.id))?.url;
    // The account refreshes a sign-in at the address that it gets.
    await sync.move(connectors.filter((connector) => isKeptFor(state, connector.id, addressOf(connector))));
  });

  handleIpc(wire, 'connector.setSignedIn', async ({ id, signedIn }) => {
    // False is stored and not deleted; the engine's list leaves such ids out.
    await device.change((state) => void (state.signedIn[id] = signedIn));
    await changed([id]);
    return {};
  });

  handleIpc(wire, 'connector.setSecret', async ({ id, name, value, url: given }) => {
    const known = told.get(id);
    const url = given ?? known?.url;
    // An address given or known names its server, and a known connector without one stands for
    // this device. With neither, the receiver is undefined, and `keepFor` then leaves both the
    // recorded origin and the older entries alone.
    const receiver = known || given ? receiverOf(url) : undefined;
    const outcome = await sync.inTurn(async (connections) => {
      if (!connections || name === OWN_APP_ENTRY) {
        return { storedIn: await keepFor(receiver, kept, id, { [name]: value }) };
      }
      // `put` gets the whole set, not just the new value: with A=1 and B=2 held, setting B to 3
      // sends A=1 and B=3. If what is held is for another address, the set starts empty, so that
      // one server's secrets do not go along to the next.
      const held = isKeptFor(await device.read(), id, url) ? pageSecrets(entries.of(id)) : [];
      const all = { ...Object.fromEntries(held), [name]: value };
      try {
        // Stored here only after the account took it: when `put` fails, the device keeps what it
        // had and the window gets the problem.
        const copy = await connections.put(id, { entries: all, ...(known?.name && { name: known.name }) });
        const storedIn = await keepFor(receiver, kept, id, all);
        await noteCopy(kept, id, copy);
        return { storedIn };
      } catch (error) {
        return { error: accountProblem(error) };
      }
    });
    if (!('error' in outcome)) await changed([id]);
    return outcome;
  });

  handleIpc(wire, 'connector.consent', async (program) => {
    const granted = await askForConsent(device, program, confirm);
    // Allowed commands travel to the engine with the secrets, so a grant is pushed before the
    // window hears of it.
    if (granted) await pushSecrets();
    return { granted };
  });

  handleIpc(wire, 'connector.installBundle', async (bundle) => {
    const { installBundle } = await import('./bundles/install.ts');
    return installBundle(bundle, host);
  });
  handleIpc(wire, 'connector.getUserConfig', async ({ id }) => (await device.read()).userConfig[id] ?? {});
  handleIpc(wire, 'connector.setUserConfigValue', async ({ id, name, value }) => {
    // The spread keeps the connector's other values, and works as well when it has none yet.
    await device.change(({ userConfig }) => void (userConfig[id] = { ...userConfig[id], [name]: value }));
    return {};
  });
}
