import { randomBytes } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { OwnAppCredentials } from '@corvelane/protocol/model/connectors/connector-account';
import { OWN_APP_REDIRECT_PORT, ownAppRedirectUrl } from '@corvelane/protocol/model/connectors/oauth-client';
import { reasonInWords } from '@corvelane/protocol/util/system-reason';
import type { KeptIn } from '@corvelane/shared/bridge/connectors';
import { reasonOf } from '@corvelane/storage/reason-of';
import { EXPIRED_ENTRY, OAUTH_ENTRY, oauthStateIn, ownAppIn, type Entries } from '../connector-entries.ts';
import { isKeptFor, keepFor, receiverOf, type KeptConnectors } from '../kept-connectors.ts';
import { openCallbackServer } from './callback-server.ts';
import { authorize, oauthProvider, type OAuthSession } from './oauth-session.ts';

export const DEFAULT_OAUTH_TIMEOUT_MS = 10 * 60_000;
export const NOT_COMPLETED = 'The sign-in was not completed. Click Connect to try again.';
export const OWN_APP_MISSING = 'Enter the client ID and secret first.';
/** Less than any sign-in lasts that its server agrees to. */
const LASTING_MS = 60_000;
const NO_PORT = 'Could not start the sign-in server.';
const OWN_APP_REDIRECT_PORT_FALLBACK_COUNT = 9;

const OWN_APP_PORTS = Array.from(
  { length: 1 + OWN_APP_REDIRECT_PORT_FALLBACK_COUNT },
  (_, index) => OWN_APP_REDIRECT_PORT + index,
);
const ANY_PORT = [0];

export interface SignInTarget {
  readonly id: string;
  readonly url: string;
  readonly auth: 'oauth' | 'own-app';
  readonly name?: string | undefined;
}

export type SignInResult = { ok: true; storedIn: KeptIn } | { ok: false; error: string };

export interface SignInHost {
  readonly kept: KeptConnectors;
  readonly openBrowser: (address: string) => Promise<boolean>;
  readonly timeoutMs?: number;
}

export const failed = (error: string): SignInResult => ({ ok: false, error });

/** Signs in to a connector's server from this device: through the browser, unless an earlier sign-in can be renewed. */
export async function connectOAuth({ id, url, auth }: SignInTarget, host: SignInHost): Promise<SignInResult> {
  const { kept } = host;
  const held = await heldFor(kept, id, url);
  const ownApp = ownAppIn(held);
  if (auth === 'own-app' && !ownApp) return failed(OWN_APP_MISSING);
  try {
    const { client: clientInformation, ...signedIn } =
      (await renewed(url, held, ownApp)) ?? (await signedInWithBrowser(url, ownApp, host));
    const state = JSON.stringify({ ...signedIn, clientInformation });
    const storedIn = await keepFor(receiverOf(url), kept, id, { [OAUTH_ENTRY]: state });
    await kept.device.change(({ account }) => {
      delete account[id]; // it is no copy from there
    });
    return { ok: true, storedIn };
  } catch (error) {
    return failed(reasonOf(error) ? reasonInWords(error) : NOT_COMPLETED);
  }
}

/** Null where there is nothing to renew, or its server does not do it. */
async function renewed(url: string, held: Entries, ownApp: OwnAppCredentials | null): Promise<OAuthSession | null> {
  const { tokens, clientInformation: client, renewedAt = 0 } = oauthStateIn(held);
  if (!tokens?.['refresh_token'] || !client || (ownApp && ownApp.client_id !== client.client_id)) return null;
  // Refused again at once, it is the person who must agree.
  if (held.has(EXPIRED_ENTRY) && Date.now() - renewedAt < LASTING_MS) return null;
  const session: OAuthSession = { client, tokens: { token_type: 'Bearer', ...tokens } };
  const nobody = { redirectUrl: ownAppRedirectUrl(), state: '', openPage: () => Promise.resolve() };
  const provider = oauthProvider(session, nobody);
  delete provider.saveClientInformation; // without a way to save another one the server is not asked for it
  const isRenewed = await authorize(url, provider).catch(() => false);
  return isRenewed ? { ...session, renewedAt: Date.now() } : null;
}

async function signedInWithBrowser(
  url: string,
  ownApp: OwnAppCredentials | null,
  { openBrowser, timeoutMs = DEFAULT_OAUTH_TIMEOUT_MS }: SignInHost,
): Promise<OAuthSession> {
  const state = randomBytes(32).toString('base64url');
  const callback = await openCallbackServer(ownApp ? OWN_APP_PORTS : ANY_PORT, state);
  if (!callback) throw new Error(NO_PORT);
  const over = new AbortController();
  try {
    // An application registers anew for each sign-in, since most servers want to know its port.
    const session: OAuthSession = ownApp ? { client: ownApp } : {};
    const { redirectUrl } = callback;
    const provider = oauthProvider(session, {
      redirectUrl,
      state,
      openPage: ({ href }) => openSignInPage(href, openBrowser),
    });
    if (await authorize(url, provider)) return session;

    const tooLate = pause(timeoutMs, null, { signal: over.signal });
    const answer = await Promise.race([callback.answer, tooLate]);
    const [code, iss] = [answer?.get('code'), answer?.get('iss')];
    const isDone =
      code &&
      !answer?.has('error') &&
      (await authorize(url, provider, { authorizationCode: code, ...(iss && { iss }) }));
    if (!isDone) throw new Error(NOT_COMPLETED);
    return session;
  } finally {
    over.abort();
    callback.close();
  }
}

/** Servers name this page themselves, and an address of another kind could start any program. */
export async function openSignInPage(address: string, open: SignInHost['openBrowser']): Promise<void> {
  if (!/^https?:/i.test(address)) throw new Error('Its server names a sign-in page that is no web page.');
  if (!(await open(address))) throw new Error('No browser could be opened.');
}

/** What the connector has for the server at this address. */
export async function heldFor({ entries, device }: KeptConnectors, id: string, url: string): Promise<Entries> {
  return isKeptFor(await device.read(), id, url) ? entries.of(id) : new Map();
}
