// How the application introduces itself to connectors' vendors, and where they send the person back to.

/** On the account service, which carries out sign-ins of its own. */
export const CONNECTOR_CALLBACK_PATH = '/api/connectors/callback';

export const connectorCallbackUrl = (serviceAddress: string): string =>
  new URL(CONNECTOR_CALLBACK_PATH, serviceAddress).href;

/** People register this address by hand, so it stays the same unless the port is taken. */
export const OWN_APP_REDIRECT_PORT = 43_110;

export const ownAppRedirectUrl = (port = OWN_APP_REDIRECT_PORT): string => `http://127.0.0.1:${port}/callback`;

/** What a server learns that lets applications register themselves. */
export const connectorClientMetadata = (redirectUrl: string) => ({
  client_name: 'Corvelane',
  redirect_uris: [redirectUrl],
  grant_types: ['authorization_code', 'refresh_token'],
  response_types: ['code'],
  token_endpoint_auth_method: 'none',
});
