import { setTimeout as pause } from 'node:timers/promises';
import type { ConnectorSignInStatus } from '@corvelane/protocol/model/connectors/connector-account';
import { isAnswerLost } from '@corvelane/storage/cloud/failures';
import { accountProblem } from '../../account/account-problem.ts';
import type { ConnectionsClient } from '../../account/cloud-clients.ts';
import { keepAccountCopy } from '../account-copies.ts';
import { ownAppIn } from '../connector-entries.ts';
import { receiverOf } from '../kept-connectors.ts';
import {
  DEFAULT_OAUTH_TIMEOUT_MS,
  failed,
  heldFor,
  NOT_COMPLETED,
  openSignInPage,
  OWN_APP_MISSING,
  type SignInHost,
  type SignInResult,
  type SignInTarget,
} from './connect-oauth.ts';

const SIGN_IN_POLL_MS = 2_000;

/** Has the account sign in to a connector's server, and gets a copy of what came of it. */
export async function connectThroughAccount(
  { id, url, auth, name }: SignInTarget,
  account: ConnectionsClient,
  { kept, openBrowser, timeoutMs = DEFAULT_OAUTH_TIMEOUT_MS }: SignInHost,
): Promise<SignInResult> {
  const ownApp = auth === 'own-app' ? ownAppIn(await heldFor(kept, id, url)) : undefined;
  if (ownApp === null) return failed(OWN_APP_MISSING);
  try {
    const started = await account.startSignIn(id, { url, auth, ...(ownApp && { ownApp }), ...(name && { name }) });
    await openSignInPage(started.authorizationUrl, openBrowser);
    for (const deadline = Date.now() + timeoutMs; Date.now() < deadline;) {
      /* oxlint-disable no-await-in-loop -- asks again and again until the person is done */
      const { status } = await account.signInStatus(started.signInId).catch(unlessAnswerLost);
      if (status === 'failed') break;
      if (status === 'done') {
        return { ok: true, storedIn: await keepAccountCopy(kept, id, await account.open(id), receiverOf(url)) };
      }
      await pause(SIGN_IN_POLL_MS);
      /* oxlint-enable no-await-in-loop */
    }
    return failed(NOT_COMPLETED);
  } catch (error) {
    return failed(accountProblem(error));
  }
}

/** The person may be signing in all the same, so the next request tells more. */
function unlessAnswerLost(error: unknown): ConnectorSignInStatus {
  if (isAnswerLost(error)) return { status: 'started' };
  throw error;
}
