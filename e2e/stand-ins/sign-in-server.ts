// A connector vendor's sign-in: an OAuth server that registers anybody, agrees at once, and can refuse each step.
import { createHash, randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage } from 'node:http';
import { text } from 'node:stream/consumers';
import { close, listen } from './local-server.ts';

/**
 * The set of refusals and the metadata are live: a test changes them in place, and the next
 * request already follows them.
 */
export interface SignInServer {
  /** Tokens hold for whatever is served here or below. */
  readonly origin: string;
  /** Steps that are refused from now on. */
  readonly refuses: Set<'register' | 'authorize' | 'token' | 'refresh'>;
  /** What it says of itself, beside the usual. */
  readonly metadata: Record<string, unknown>;
  /** Access tokens that are good now: each refresh takes the old one away. */
  readonly tokens: ReadonlySet<string>;
  /** No access token is good any more, but all can be refreshed. */
  expire(): void;
  close(): Promise<void>;
}

/**
 * Without a status it is sent as 200, and without a body the response is empty.
 */
interface Answer {
  status?: number;
  body?: object;
  location?: string;
}

export async function startSignInServer(): Promise<SignInServer> {
  const refuses: SignInServer['refuses'] = new Set();
  const clients = new Map<string, { redirect_uris: string[] }>();
  // A code keeps the whole query it was asked for with, because the challenge in it is checked
  // when the code is exchanged.
  const codes = new Map<string, URLSearchParams>();
  /** By their refresh token. */
  const tokens = new Map<string, string>();
  const metadata = {};
  // Known only once the server listens. The handlers read it at each request, so it must be set
  // before anybody is told the address.
  let origin = '';

  const refused = (error: string): Answer => ({ status: 400, body: { error } });

  // Serves a first sign-in and a refresh alike: both give a new pair, stored under the new refresh
  // token.
  function grant(): Answer {
    const [access_token, refresh_token] = [`access_${randomUUID()}`, `refresh_${randomUUID()}`];
    tokens.set(refresh_token, access_token);
    return { body: { access_token, refresh_token, token_type: 'Bearer', expires_in: 3600 } };
  }

  function authorize(asked: URLSearchParams): Answer {
    const redirect = asked.get('redirect_uri') ?? '';
    const client = clients.get(asked.get('client_id') ?? '');
    // People who bring an app of their own registered it by hand, and this server knows any of those.
    if (client && !client.redirect_uris.includes(redirect)) return refused('invalid_request');
    // Parameters that the redirect address already has are kept. The state goes back with a
    // refusal too, so that the client can tell which sign-in was turned down.
    const back = new URL(redirect);
    back.searchParams.set('state', asked.get('state') ?? '');
    if (refuses.has('authorize')) back.searchParams.set('error', 'access_denied');
    else {
      const code = randomUUID();
      codes.set(code, asked);
      back.searchParams.set('code', code);
    }
    return { status: 302, location: back.href };
  }

  function token(asked: URLSearchParams): Answer {
    if (asked.get('grant_type') === 'refresh_token') {
      // The token is taken away before the refusal is looked at, so it works once at most, and a
      // refused refresh uses it up. Its access token goes with it, as both are one entry.
      const known = tokens.delete(asked.get('refresh_token') ?? '');
      return known && !refuses.has('refresh') ? grant() : refused('invalid_grant');
    }
    const code = asked.get('code') ?? '';
    const begun = codes.get(code);
    // Spent at the first try, even when the verifier turns out wrong.
    codes.delete(code);
    const challenge = createHash('sha256')
      .update(asked.get('code_verifier') ?? '')
      .digest('base64url');
    // The client sent the hash of its verifier at the start and shows the verifier itself now. An
    // unknown or spent code leaves undefined on the left, which never equals a hash.
    const isProven = begun?.get('code_challenge') === challenge;
    return isProven && !refuses.has('token') ? grant() : refused('invalid_grant');
  }

  async function answer(request: IncomingMessage): Promise<Answer> {
    const { pathname, searchParams } = new URL(request.url ?? '/', origin);
    if (pathname.startsWith('/.well-known/oauth-protected-resource')) {
      // What follows the well-known part is the path of the resource: a request that ends in
      // "/mcp" is answered with the origin and "/mcp".
      const resource = origin + pathname.slice('/.well-known/oauth-protected-resource'.length);
      return { body: { resource, authorization_servers: [origin] } };
    }
    // Entries set by a test come last and so win over the usual ones.
    if (pathname === '/.well-known/oauth-authorization-server') return { body: { ...metadataOf(origin), ...metadata } };
    if (pathname === '/authorize') return authorize(searchParams);
    const sent = await text(request);
    if (pathname === '/token') return token(new URLSearchParams(sent));
    if (pathname !== '/register') return { status: 404 };
    if (refuses.has('register')) return refused('invalid_client_metadata');
    // The new id comes last, so a client can't choose its own. Anything that is not JSON throws
    // here, and the connection is then dropped without an answer.
    const client = { ...JSON.parse(sent), client_id: `client_${randomUUID()}` };
    clients.set(client.client_id, client);
    return { status: 201, body: client };
  }

  const server = createServer((request, response) => {
    answer(request).then(
      ({ status = 200, body, location }) => {
        const headers = { 'content-type': 'application/json', ...(location !== undefined && { location }) };
        response.writeHead(status, headers).end(body && JSON.stringify(body));
      },
      () => response.destroy(),
    );
  });
  origin = await listen(server);
  return {
    origin,
    refuses,
    metadata,
    // A new set at each reading: one that was kept doesn't follow later grants.
    get tokens() {
      return new Set(tokens.values());
    },
    // The entries stay under their refresh tokens, which is why these still work. Setting a key
    // that exists adds nothing to the map, so the loop ends.
    expire() {
      for (const refresh of tokens.keys()) tokens.set(refresh, '');
    },
    close: () => close(server),
  };
}

const metadataOf = (origin: string): object => ({
  issuer: origin,
  authorization_endpoint: `${origin}/authorize`,
  token_endpoint: `${origin}/token`,
  registration_endpoint: `${origin}/register`,
  response_types_supported: ['code'],
  grant_types_supported: ['authorization_code', 'refresh_token'],
  code_challenge_methods_supported: ['S256'],
  token_endpoint_auth_methods_supported: ['none', 'client_secret_post'],
});
