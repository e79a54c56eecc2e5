// A connector's server on this machine: it notes who asks for what, and can refuse, forget and redirect.
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { close, listen } from './local-server.ts';
import type { SignInServer } from './sign-in-server.ts';

interface Call {
  id?: number;
  method: string;
  params?: { protocolVersion?: string; name?: string; arguments?: { what?: string } };
}

export interface ConnectorServer {
  readonly origin: string;
  readonly asked: readonly { path: string; headers: IncomingHttpHeaders; call?: Call }[];
  /** What its tools were told in each call that they carried out. */
  readonly done: readonly string[];
  /** Anybody without one of these is refused; with null nobody is. */
  accepts: readonly string[] | null;
  /** Where people sign in, whose tokens alone it takes then. */
  signIn: SignInServer | null;
  /** Where every request is sent on to. */
  redirect: string | null;
  /** How it answers once it has done what was asked: it may wait until this changes, hang up, or say what means nothing. */
  manner: 'good' | 'waits' | 'cuts' | { says: string };
  /** Knows no session any more, as after a restart. */
  forget(): void;
  /** Nobody reaches it until it is back, at the same address. */
  fall(): Promise<void>;
  rise(): Promise<void>;
  close(): Promise<void>;
}

const RESOURCE_METADATA = '/.well-known/oauth-protected-resource';
const inputSchema = { type: 'object', properties: { what: { type: 'string' } } };
const TOOLS = ['look', 'work'].map((name) => ({ name, inputSchema }));

export async function startConnectorServer(): Promise<ConnectorServer> {
  const asked: { path: string; headers: IncomingHttpHeaders; call?: Call }[] = [];
  const done: string[] = [];
  const sessions = new Set<string>();
  const state: Pick<ConnectorServer, 'accepts' | 'signIn' | 'redirect' | 'manner'> = {
    manner: 'good',
    accepts: null,
    signIn: null,
    redirect: null,
  };

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { url: path = '/', headers, method } = request;
    const call = method === 'POST' ? ((await json(request)) as Call) : undefined;
    asked.push({ path, headers, ...(call && { call }) });
    const end = (status: number, text = '', more = {}): void => void response.writeHead(status, more).end(text);
    if (state.redirect) return end(307, '', { location: state.redirect });
    if (state.signIn && path.startsWith(RESOURCE_METADATA)) {
      const resource = origin + path.slice(RESOURCE_METADATA.length);
      const metadata = { resource, authorization_servers: [state.signIn.origin] };
      return end(200, JSON.stringify(metadata), { 'content-type': 'application/json' });
    }
    const token = headers.authorization?.replace(/^Bearer /, '') ?? '';
    if (state.signIn && !state.signIn.tokens.has(token)) return end(401, `${token} is not known here`);
    if (state.accepts && !state.accepts.includes(headers.authorization ?? '')) return end(401, `nothing at ${path}`);
    if (!call) return end(method === 'DELETE' ? 200 : 405);

    const session = String(headers['mcp-session-id'] ?? '');
    if (call.method !== 'initialize' && !sessions.has(session)) return end(404, 'no such session');
    if (call.id === undefined) return end(202);
    const opened = call.method === 'initialize' ? `session-${asked.length}` : session;
    sessions.add(opened);
    const answer = { jsonrpc: '2.0', id: call.id, result: resultOf(call, headers) };
    if (call.method === 'tools/call') done.push(call.params?.arguments?.what ?? '');
    while (state.manner === 'waits' && !response.destroyed) await pause(20);
    if (state.manner === 'cuts') return void response.destroy();
    if (typeof state.manner === 'object') return end(200, state.manner.says, { 'content-type': 'application/json' });
    end(200, JSON.stringify(answer), { 'content-type': 'application/json', 'mcp-session-id': opened });
  }

  const server = createServer((request, response) => void serve(request, response).catch(() => response.destroy()));
  const origin = await listen(server);
  return Object.assign(state, {
    origin,
    asked,
    done,
    forget: () => sessions.clear(),
    fall: () => {
      sessions.clear();
      return close(server);
    },
    async rise() {
      await listen(server, Number(new URL(origin).port));
    },
    close: () => close(server),
  });
}

function resultOf({ method, params = {} }: Call, headers: IncomingHttpHeaders): object {
  if (method === 'initialize') {
    const { protocolVersion } = params;
    return { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'stand-in', version: '1' } };
  }
  if (method === 'tools/list') return { tools: TOOLS };
  const { name, arguments: { what } = {} } = params;
  const text = `${name} for ${headers.authorization ?? 'anybody'}`;
  return { content: [{ type: 'text', text: what === undefined ? text : `${text}: ${what}` }] };
}
