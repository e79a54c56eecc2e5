/*
 * Builds a device for tests on which the real connector handlers run without a window. A temporary
 * folder holds the vault and the connector list, and the account talks to the given cloud.
 * `connectorIpc` registers its handlers in a map, and the bridge routes then turn them into the
 * methods of `shell`, so a test calls them as the window would. Changes and consent prompts are
 * recorded on the device, and `remove` has to run at the end to delete the folders.
 */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Bridge } from '@corvelane/shared/bridge';
import { BRIDGE_ROUTES, type Route } from '@corvelane/shared/channels';
import type { StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { newDevice } from '../../account/test/device.ts';
import { codecWith, type SecretCodec } from '../../secrets/codec.ts';
import { secretsVault } from '../../secrets/vault.ts';
import { createAccountSync } from '../account-sync.ts';
import { connectorIpc } from '../connector-ipc.ts';
import type { ConsentPrompt } from '../consent.ts';
import { connectorSecretsForEngine } from '../engine-secrets.ts';
import { openKeptConnectors } from '../kept-connectors.ts';

/** A computer on which the shell answers for connectors, as its window asks. */
export function connectorDevice(cloud: StandInCloud, codec: SecretCodec = codecWith(randomBytes(32))) {
  const folder = mkdtempSync(join(tmpdir(), 'connectors-'));
  const computer = newDevice(cloud);
  const account = computer.start();
  const kept = openKeptConnectors(secretsVault(join(folder, 'secrets.json'), codec), join(folder, 'connectors.json'));
  const device = {
    folder,
    connectorsDir: join(folder, 'connectors'),
    kept,
    account,
    /** Whose connection changed, in order. */
    changed: [] as string[],
    asked: [] as ConsentPrompt[],
    allows: true,
    engine: () => connectorSecretsForEngine(kept),
    shell: {} as Bridge,
    sync: createAccountSync(kept, account, async (ids) => void device.changed.push(...ids)),
    // The order is fixed: opening the sign-in comes before `computer.page` is read, and visiting
    // that page yields the link that finishes it.
    async signIn(): Promise<void> {
      await account.openSignIn();
      const { link } = await cloud.browser.visit(computer.page);
      await account.finishSignIn(link!);
    },
    remove(): void {
      computer.remove();
      rmSync(folder, { recursive: true });
    },
  };

  type Answer = (caller: never, given: unknown[]) => unknown;
  const answers = new Map<string, Answer>();
  connectorIpc(
    { answer: (channel, answer) => void answers.set(channel, answer as Answer) },
    {
      kept,
      account,
      sync: device.sync,
      endpoints: { api: cloud.address },
      connectorsDir: device.connectorsDir,
      // No engine runs here, so there is nobody to push to. Tests read the same secrets through
      // `engine()`.
      pushSecrets: async () => {},
      // Feeds the same list as the account sync above, so `changed` shows both sources in the
      // order they reported.
      changed: async (ids) => void device.changed.push(...ids),
      openBrowser: async (address) => {
        // The visit is not awaited, so the sign-in can go on to wait for its answer while the page
        // is still being visited.
        void cloud.browser.visit(address);
        return true;
      },
      confirm: async (prompt) => {
        device.asked.push(prompt);
        // Read at the time of the prompt, so a test can change `allows` between two calls.
        return device.allows;
      },
    },
  );
  for (const [method, route] of Object.entries<Route | object>(BRIDGE_ROUTES)) {
    const { ask = '', fields = [] } = route as { ask?: string; fields?: readonly string[] };
    // The bridge also has methods for other parts of the application. Those without a handler here
    // are left off `shell`.
    if (!answers.has(ask)) continue;
    const call = async (...args: unknown[]): Promise<unknown> => {
      // Turns positional arguments into one record by field name and drops null and undefined.
      // With fields ['a', 'b'] and the arguments ('x', undefined) the handler gets { a: 'x' }.
      const given = Object.fromEntries(fields.flatMap((name, at) => (args[at] == null ? [] : [[name, args[at]]])));
      // A route without fields passes an empty list rather than an empty record. The handler is
      // looked up at each call and is known to exist from the check above.
      return answers.get(ask)!(undefined as never, fields.length > 0 ? [given] : []);
    };
    Object.assign(device.shell, { [method]: call });
  }
  return device;
}
