// Takes requests, holds them to their route, and answers as the real service does.
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { MAX_JSON_BODY_BYTES } from '@corvelane/protocol/model/cloud/cloud-requests';
import { isObject, textField } from '@corvelane/protocol/util/objects';
import { newerAnswer } from './newer-answer.ts';
import { refuse, Refusal } from './refusal.ts';
import type { JsonRoute, Route } from './route.ts';
import { sessionOf } from './sessions.ts';
import type { Cloud } from './state.ts';
import { begin, type Trouble, type Troubles } from './trouble.ts';

/** One request as it came in. */
export interface Asked {
  method: string;
  /** With the query, and encoded as it was sent. */
  path: string;
  headers: IncomingMessage['headers'];
  // oxlint-disable-next-line typescript/no-explicit-any -- tests look into it as they please
  body: any;
  /** Missing while nothing was answered. */
  status?: number;
}

interface ServerParts {
  cloud: Cloud;
  routes: readonly Route[];
  troubles: Troubles;
  log: Asked[];
}

/**
 * Gives a server that does not listen yet. An error that is no Refusal ends here: it is logged and
 * the connection is cut, so the client gets no status for it.
 */
export const cloudServer = (parts: ServerParts): Server =>
  createServer((request, response) => {
    serve(parts, request, response).catch((error: unknown) => {
      console.error('the stand-in cloud failed:', error);
      response.destroy();
    });
  });

/**
 * Reads and logs the request, lets a planned trouble step in, and then hands over to the route.
 * For a JSON route the order decides which error wins: size, then session, then the shape of the
 * body. Refusals thrown on the way become answers at the end.
 */
async function serve(parts: ServerParts, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { method = 'GET', url = '/', headers } = request;
  const [path = '/', query] = url.split('?');
  // Looked up now but refused only after the trouble, so that a trouble can also strike a path
  // that nothing serves.
  const found = routeOf(parts.routes, method, path);
  // All of it, also when it is too long: whoever stops reading cuts the sender off before it hears why.
  const bytes = await buffer(request);
  const asked: Asked = { method, path: url, headers, body: read(bytes, headers['content-type']) };
  // Control requests stay out of the log, so looking at it does not add to it.
  if (!path.startsWith('/control/')) parts.log.push(asked);
  // The entry is logged before there is an answer. A destroyed response never finishes, and its
  // status stays missing.
  response.on('finish', () => (asked.status = response.statusCode));

  const trouble = parts.troubles.next(method, path) ?? {};
  try {
    await begin(trouble);
    // Dropped before the route acts, so the command has no effect.
    if (trouble.drop === 'before') return void response.destroy();
    if (trouble.status) return end(response, trouble.status, undefined, trouble);
    if (!found) return refuse('not_found', `Nothing is served at ${method} ${path}.`);
    const { route, params } = found;
    const call = { request, params, query: new URLSearchParams(query), body: asked.body };
    // Plain routes get the request as it came: no size limit, session or schema is applied to them
    // here.
    if (!('act' in route)) {
      const reply = await route.serve(call, response);
      if (trouble.drop === 'after') response.destroy();
      else if ('answer' in trouble) end(response, 200, trouble.answer);
      else if (reply) response.writeHead(reply.status, reply.headers).end(reply.body);
      return;
    }
    if (bytes.length > MAX_JSON_BODY_BYTES) return end(response, 413);
    const session = sessionOf(parts.cloud, headers.cookie);
    if (!session) return end(response, 401);
    const body = checked(route, asked.body);
    // The answer is parsed inside the remembered step, so only one that fits the schema is kept
    // for a repeated command.
    const answer = await once(parts.cloud, `${method} ${path}`, body, async () =>
      route.answer.parse(await route.act({ ...call, body, session, person: session.person })),
    );
    // The route has acted and the answer is stored, but the client never hears it. Sending the
    // same command again then gets that stored answer.
    if (trouble.drop === 'after') return void response.destroy();
    const newer = newerAnswer(route.answer, answer);
    // An answer from the trouble goes first, even ahead of the route's own last step.
    end(response, 200, 'answer' in trouble ? trouble.answer : (route.last?.(newer) ?? newer));
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const { code, message, status } = error;
    end(response, status, { code, message }, trouble);
  }
}

/**
 * The first fitting route wins, so where patterns overlap, the narrower one has to come first in
 * the list.
 */
function routeOf(routes: readonly Route[], method: string, path: string) {
  for (const route of routes) {
    const params = route.at(method, path);
    if (params) return { route, params };
  }
  return null;
}

/**
 * Never fails: JSON that does not parse stays text, for the log to show and the route's schema to
 * judge.
 */
function read(bytes: Buffer, contentType = ''): unknown {
  if (bytes.length === 0) return undefined;
  if (!contentType.includes('json')) return bytes;
  const text = bytes.toString('utf8');
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/**
 * Hands on what the schema gives, not the raw body. If the version is the only thing wrong, it
 * refuses with UNSUPPORTED_VERSION; with a missing version or a second bad field it is
 * INVALID_REQUEST.
 */
function checked({ body: schema }: JsonRoute, body: unknown): unknown {
  const { data, error, success } = schema.safeParse(body);
  if (success) return data;
  const isOtherVersion = error.issues.every(({ path }) => path[0] === 'version') && isObject(body) && 'version' in body;
  return refuse(isOtherVersion ? 'UNSUPPORTED_VERSION' : 'INVALID_REQUEST', error.message);
}

/** A command that comes again gets the answer it got before, whatever has become of its resource since. */
async function once(cloud: Cloud, route: string, body: unknown, act: () => Promise<unknown>): Promise<unknown> {
  const commandId = textField(body, 'commandId');
  if (commandId === undefined) return act();
  // Path and body both count: the same id with another name in the body is refused as reused.
  const request = `${route} ${JSON.stringify(body)}`;
  const earlier = cloud.commands.get(commandId);
  if (earlier) return earlier.request === request ? earlier.answer : refuse('command_id_reused');
  const answer = await act();
  // Stored only after success, so a command that failed can be sent again under the same id.
  cloud.commands.set(commandId, { request, answer });
  return answer;
}

/**
 * Text is sent as it stands, without being encoded, which lets a trouble answer with broken JSON.
 * Without an answer only the status and headers go out.
 */
function end(response: ServerResponse, status: number, answer?: unknown, { retryAfter }: Trouble = {}): void {
  if (retryAfter !== undefined) response.setHeader('retry-after', retryAfter);
  if (answer === undefined) return void response.writeHead(status).end();
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer);
  response.writeHead(status, { 'content-type': 'application/json' }).end(text);
}
