import { connectorClientMetadata } from '@corvelane/protocol/model/connectors/oauth-client';
import { z } from '@corvelane/protocol/util/schema';
import { readCappedBody } from '@corvelane/storage/capped-body';
import { reasonOf } from '@corvelane/storage/reason-of';
import type {
  OAuthClientProvider,
  OAuthDiscoveryState,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from '@modelcontextprotocol/client';

/** How long a server may take for each step that needs no person. */
const PATIENCE_MS = 30_000;
const MOST_BYTES = 1024 * 1024;

type Library = typeof import('@modelcontextprotocol/client');

/** A sign-in as far as it has come. Nothing of it is kept before it is complete. */
export interface OAuthSession {
  client?: StoredOAuthClientInformation | undefined;
  tokens?: StoredOAuthTokens | undefined;
  renewedAt?: number;
}

interface WayBack {
  readonly redirectUrl: string;
  readonly state: string;
  readonly openPage: (address: URL) => Promise<void>;
}

/** Has the protocol's client sign in at a server. False when it is the person's turn, whose page is open then. */
export async function authorize(
  serverUrl: string,
  provider: OAuthClientProvider,
  answer: { authorizationCode?: string; iss?: string } = {},
): Promise<boolean> {
  // It is heavy, and few runs of the application sign in anywhere.
  const library = await import('@modelcontextprotocol/client');
  try {
    return (await library.auth(provider, { serverUrl, fetchFn: patientFetch, ...answer })) === 'AUTHORIZED';
  } catch (error) {
    throw new Error(problemInWords(error, library), { cause: error });
  }
}

/** Never in the words of a server, which may quote whatever it was sent. */
function problemInWords(error: unknown, { OAuthError, RegistrationRejectedError }: Library): string {
  if (error instanceof OAuthError)
    return `Its server refused the sign-in${/^\w+$/.test(error.code) ? ` (${error.code})` : ''}.`;
  if (error instanceof RegistrationRejectedError)
    return `Its server does not take Corvelane as an app (${error.status}).`;
  if (error instanceof z.ZodError || error instanceof SyntaxError) return 'Its server does not say how to sign in.';
  const isSilent = error instanceof TypeError || (error instanceof DOMException && error.name === 'TimeoutError');
  return isSilent ? 'Its server could not be reached. Check the address and your connection.' : reasonOf(error);
}

/** A provider for one run of the protocol's authorization flow. */
export function oauthProvider(session: OAuthSession, { redirectUrl, state, openPage }: WayBack): OAuthClientProvider {
  let verifier: string | undefined;
  let discovery: OAuthDiscoveryState | undefined;
  return {
    redirectUrl,
    clientMetadata: connectorClientMetadata(redirectUrl),
    state: () => state,
    clientInformation: () => session.client,
    saveClientInformation: (client) => void (session.client = client),
    tokens: () => session.tokens,
    saveTokens: (tokens) => void (session.tokens = tokens),
    saveCodeVerifier: (made) => void (verifier = made),
    codeVerifier() {
      if (verifier === undefined) throw new Error('No PKCE code verifier is on file for this sign-in.');
      return verifier;
    },
    discoveryState: () => discovery,
    saveDiscoveryState: (found) => void (discovery = found),
    redirectToAuthorization: openPage,
    // What it says quotes servers, which may quote anything.
    sdkLogger: {},
  };
}

/** A server that is silent or has no end fails the sign-in instead of holding it up. */
async function patientFetch(address: string | URL, init?: RequestInit): Promise<Response> {
  const response = await fetch(address, { ...init, signal: AbortSignal.timeout(PATIENCE_MS) });
  const body = await readCappedBody(response, MOST_BYTES, () => new Error('Its server sent far too much.'));
  const { status, statusText, headers } = response;
  return new Response(body.length > 0 ? body : null, { status, statusText, headers });
}
