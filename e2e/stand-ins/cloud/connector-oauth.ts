// The account as an OAuth client of connectors' servers.
import type {
  OAuthClientProvider,
  OAuthDiscoveryState,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from '@modelcontextprotocol/client';
import { connectorClientMetadata } from '@corvelane/protocol/model/connectors/oauth-client';

/** A sign-in at a connector's server, as far as it has come. */
export interface OAuthProgress {
  readonly serverUrl: string;
  readonly redirectUrl: string;
  readonly state: string;
  client?: StoredOAuthClientInformation | undefined;
  tokens?: StoredOAuthTokens | undefined;
  verifier?: string;
  discovery?: OAuthDiscoveryState;
  /** The page on which the person agrees. */
  page?: string;
}

/** Goes as far as it can without the person: with a code, or tokens that can be refreshed, to fresh tokens. */
export async function advance(progress: OAuthProgress, code?: string, iss?: string): Promise<boolean> {
  // Loaded by the few tests that need it.
  const { auth } = await import('@modelcontextprotocol/client');
  const { serverUrl } = progress;
  const result = await auth(providerOf(progress), {
    serverUrl,
    ...(code !== undefined && { authorizationCode: code }),
    ...(iss !== undefined && { iss }),
  });
  return result === 'AUTHORIZED';
}

const ignore = (): void => undefined;

const providerOf = (progress: OAuthProgress): OAuthClientProvider => ({
  redirectUrl: progress.redirectUrl,
  clientMetadata: connectorClientMetadata(progress.redirectUrl),
  state: () => progress.state,
  clientInformation: () => progress.client,
  saveClientInformation: (client) => void (progress.client = client),
  tokens: () => progress.tokens,
  saveTokens: (tokens) => void (progress.tokens = tokens),
  redirectToAuthorization: (page) => void (progress.page = page.href),
  saveCodeVerifier: (verifier) => void (progress.verifier = verifier),
  codeVerifier: () => progress.verifier ?? '',
  sdkLogger: { debug: ignore, warn: ignore },
  invalidateCredentials(scope) {
    if (scope === 'tokens' || scope === 'all') progress.tokens = undefined;
  },
  saveDiscoveryState: (discovery) => void (progress.discovery = discovery),
  discoveryState: () => progress.discovery,
});
