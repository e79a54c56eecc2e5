// Connector sign-ins that the account carries out itself: the person agrees in the browser, and no device takes part.
import {
  ConnectorSignInStarted,
  ConnectorSignInStatus,
  StartConnectorSignInRequest,
} from '@corvelane/protocol/model/connectors/connector-account';
import { CONNECTOR_CALLBACK_PATH, connectorCallbackUrl } from '@corvelane/protocol/model/connectors/oauth-client';
import { keepConnection } from './connections.ts';
import { advance, type OAuthProgress } from './connector-oauth.ts';
import { page } from './page.ts';
import { refuse } from './refusal.ts';
import { plainRoute, route, type Route } from './route.ts';
import type { Cloud, Person } from './state.ts';

/**
 * Takes a sign-in from the device's first request to kept tokens, with the browser's callback in
 * between. The first route starts it and gives the address of the page to agree on, the callback
 * finishes it, and the device asks for the status meanwhile. All three meet in the cloud's map of
 * sign-ins, by an id that is also the OAuth state. The status leaves "started" once, for "done" or
 * "failed".
 */
export interface ConnectorSignIn {
  readonly person: Person;
  readonly connectorId: string;
  readonly request: StartConnectorSignInRequest;
  readonly progress: OAuthProgress;
  status: ConnectorSignInStatus['status'];
}

export function connectorSignInRoutes(cloud: Cloud): Route[] {
  const at = '/api/settings/connectors';

  async function finish(signIn: ConnectorSignIn, code: string, iss?: string): Promise<void> {
    const { person, connectorId, request, progress } = signIn;
    // Must be the progress of the first step, as that holds the verifier and the client with which
    // the code was asked for.
    if (!(await advance(progress, code, iss))) throw new Error('the server gave no tokens');
    const { url, ownApp, name = null } = request;
    const entries = {
      oauth: JSON.stringify({ tokens: progress.tokens, clientInformation: progress.client }),
      ...(ownApp && { 'own-app': JSON.stringify(ownApp) }),
    };
    keepConnection(cloud, person, { connectorId, entries, url, name });
    // Set last, so a device that reads "done" finds the connection already kept.
    signIn.status = 'done';
  }

  return [
    route(
      `POST ${at}/:connector/sign-in`,
      { body: StartConnectorSignInRequest, answer: ConnectorSignInStarted },
      async ({ body, params: { connector: connectorId = '' }, person }) => {
        const signInId = crypto.randomUUID();
        const progress: OAuthProgress = {
          serverUrl: body.url,
          redirectUrl: connectorCallbackUrl(cloud.address),
          state: signInId,
          client: body.ownApp,
        };
        // False is the expected result here, as the person has yet to agree; only an error is
        // refused.
        await advance(progress).catch(() => refuse('source_unavailable'));
        const signIn = { person, connectorId, request: body, progress, status: 'started' as const };
        cloud.connectorSignIns.set(signInId, signIn);
        // Without a page there is nothing to open in the browser, so the start is refused.
        return { signInId, authorizationUrl: progress.page ?? refuse('source_unavailable') };
      },
    ),

    route(`GET ${at}/sign-ins/:id`, { answer: ConnectorSignInStatus }, ({ params, person }) => {
      const signIn = cloud.connectorSignIns.get(params['id'] ?? '');
      // Another person's sign-in gets the same answer as an unknown id.
      return signIn?.person === person ? { status: signIn.status } : refuse('sign_in_not_started');
    }),

    plainRoute(`GET ${CONNECTOR_CALLBACK_PATH}`, async ({ query }) => {
      const signIn = cloud.connectorSignIns.get(query.get('state') ?? '');
      // A callback that comes again after the end, as when the page is reloaded, stops here and
      // does not use its code twice.
      if (signIn?.status !== 'started') return page('Nothing to sign in to', '<p>Begin in the application.</p>', 400);
      try {
        // A callback without a code, as when the person declines, is refused inside the try, so it
        // ends as "failed" and not as an error of the route.
        await finish(signIn, query.get('code') ?? refuse('permission_denied'), query.get('iss') ?? undefined);
      } catch {
        signIn.status = 'failed';
      }
      return signIn.status === 'failed'
        ? page('Not signed in', '<p>The server did not agree. Try again in the application.</p>')
        : page('Signed in', '<p>You can close this page.</p>');
    }),
  ];
}
