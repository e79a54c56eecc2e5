/*
 * Joins the connectors' secrets, account copies and window requests to the rest of the shell.
 * Events from the engine and the account go to `sync`, and requests from a window to
 * `connectorIpc`. Both are given the same `changed`, so that new secrets reach the engine before
 * the page is told to look again.
 */
import { askChoice, openOutside } from '@corvelane/desktop';
import type { ConnectorId } from '@corvelane/protocol';
import { ConnectorExpiredMessage } from '@corvelane/shared/engine-messages';
import { followPerson } from '../account/follow-person.ts';
import { tellPage } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { connectorsFolder } from '../start/folders.ts';
import { createAccountSync } from './account-sync.ts';
import { tidyBundles } from './bundles/place.ts';
import { connectorIpc } from './connector-ipc.ts';
import type { ConsentPrompt } from './consent.ts';
import { connectorSecretsForEngine } from './engine-secrets.ts';

/** What of connectors is secret or belongs to this device. The engine gets what it connects with, the page never does. */
export function connectorsPart(shell: Shell): ShellPart {
  const { account, connectors: kept, endpoints, pushSecrets, userData } = shell;
  const connectorsDir = connectorsFolder(userData);
  const hasGone = followPerson(account);

  /** Tells whoever works with their sign-ins and secrets that these are other ones now. */
  async function changed(ids: readonly ConnectorId[], { raise = false } = {}): Promise<void> {
    // Comes before the check for a window, because the engine needs the secrets even when none is
    // open.
    await pushSecrets();
    const window = shell.main?.window;
    if (!window?.open) return;
    if (raise) await window.raise();
    for (const id of ids) tellPage(window.wire, 'connector.connectionChanged', id);
  }
  const sync = createAccountSync(kept, account, changed);

  return {
    secrets: () => connectorSecretsForEngine(kept),
    engineStarted: () => void sync.pull(),
    engineMessage(message) {
      // The result says whether the message was one for this part. The work it starts is not
      // awaited and logs its own failures.
      const refused = ConnectorExpiredMessage.safeParse(message);
      if (refused.success) void refusedByServer(refused.data.id);
      return refused.success;
    },
    accountChanged(state) {
      if (hasGone(state)) void sync.forget();
      void sync.pull();
    },
    channels(wire) {
      connectorIpc(wire, {
        kept,
        account,
        sync,
        endpoints,
        changed,
        pushSecrets,
        connectorsDir,
        openBrowser: openOutside,
        confirm,
      });
      // Runs beside the requests and holds none of them up; a failure costs only disk space, so it
      // is just logged.
      tidyBundles({ connectorsDir, kept }).catch((error: unknown) =>
        console.warn('connectors: bundles that nobody uses could not be removed', error),
      );
    },
  };

  async function refusedByServer(id: ConnectorId): Promise<void> {
    const log = (error: unknown): void => console.warn(`connector.expired failed for ${id}`, error);
    await sync.refused(id).catch(log);
    // The engine waits for new secrets, whatever came of it.
    await changed([id]).catch(log);
  }
}

/**
 * Zero is the place of "Run" in `buttons`. Escape answers 1, which counts as a refusal.
 */
const confirm = async ({ message, detail }: ConsentPrompt): Promise<boolean> =>
  (await askChoice({
    title: 'Corvelane',
    text: message,
    detail,
    buttons: ['Run', "Don't run"],
    usual: 0,
    escape: 1,
    tone: 'warning',
  })) === 0;
