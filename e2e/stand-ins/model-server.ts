// A scripted stand-in for the model providers, so that no test needs a key or the network.
// By itself: node e2e/stand-ins/model-server.ts --port=4010 --replies=replies.json
import { readFileSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { close, listen } from './local-server.ts';
import { anthropicMessages, openAiChat, openAiResponses, type Answer, type WireForm } from './model-wire.ts';

export interface Reply extends Answer {
  /**
   * Answers every request whose last message matches. Replies without it answer one request each, in their order,
   * where no other matches.
   */
  to?: string | RegExp;
  /** Refuses with this status, the message, and the vendor's code. */
  status?: number;
  message?: string;
  code?: string;
  /** Milliseconds before each piece of a stream. */
  slowly?: number;
  /** The last piece of a stream waits for this. */
  endsAfter?: Promise<void>;
  /** How a stream breaks off after its first half: it says nothing more, or the connection ends. */
  breaks?: 'stall' | 'cut';
}

/** One request as it came in. */
export interface Asked {
  path: string;
  headers: IncomingHttpHeaders;
  // oxlint-disable-next-line typescript/no-explicit-any -- tests look into it as they please
  body: any;
  model: string;
  /** All text of the last message, be it the person's or a tool's result, without the time. */
  lastText: string;
  /** The names of the tools that were sent. */
  tools: string[];
}

export interface ModelServer {
  /** What a provider's base URL is set to; it serves all forms. */
  readonly baseUrl: string;
  readonly asked: readonly Asked[];
  /** Adds to the table of replies. Without a fitting one the answer is "ok". */
  reply(...replies: Reply[]): void;
  close(): Promise<void>;
}

interface ModelServerOptions {
  port?: number;
  replies?: readonly Reply[];
  /** What "/models" lists. */
  models?: readonly ({ id: string } & Record<string, unknown>)[];
  /** Answers where no reply fits, instead of "ok". */
  otherwise?: (asked: Asked) => Reply;
}

/** What the application asks when a provider is tried; it takes no reply that was meant for an agent. */
const IS_TRIAL = /^Reply with the single word: ok$/;

const FORMS: readonly [ending: string, form: WireForm][] = [
  ['/chat/completions', openAiChat],
  ['/messages', anthropicMessages],
  ['/responses', openAiResponses],
];

export async function startModelServer(options: ModelServerOptions = {}): Promise<ModelServer> {
  const replies = [...(options.replies ?? [])];
  const asked: Asked[] = [];

  function replyTo(question: Asked): Reply {
    const { lastText } = question;
    const fitting = replies.find(({ to }) => to !== undefined && new RegExp(to).test(lastText));
    if (fitting) return fitting;
    const next = replies.findIndex(({ to, status }) => to === undefined && (status || !IS_TRIAL.test(lastText)));
    return next < 0 ? (options.otherwise?.(question) ?? { text: 'ok' }) : replies.splice(next, 1)[0]!;
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = new URL(request.url ?? '/', 'http://localhost').pathname;
    if (request.method === 'GET' && path.endsWith('/models')) {
      return sendJson(response, 200, { object: 'list', data: options.models ?? [{ id: 'scripted' }] });
    }
    const form = FORMS.find(([ending]) => path.endsWith(ending))?.[1];
    if (!form) return sendJson(response, 404, { error: { message: `nothing is served at ${path}` } });
    const question = await read(request, path);
    asked.push(question);
    await send(response, form, question, replyTo(question));
  }

  const server = createServer((request, response) => {
    // Whoever asked may hang up in the middle, as tests of cancelling do.
    answer(request, response).catch(() => response.destroy());
  });
  const origin = await listen(server, options.port);
  return {
    baseUrl: `${origin}/v1`,
    asked,
    reply: (...more) => void replies.push(...more),
    close: () => close(server),
  };
}

async function read(request: IncomingMessage, path: string): Promise<Asked> {
  const body = JSON.parse(await text(request));
  const messages: unknown[] = [body.messages ?? body.input ?? []].flat();
  return {
    path,
    headers: request.headers,
    body,
    model: body.model,
    lastText: textsIn(messages.at(-1)).join('\n').replace(TIME, ''),
    tools: (body.tools ?? []).map(
      (tool: { name?: string; function?: { name: string } }) => tool.name ?? tool.function?.name,
    ),
  };
}

/** Every message of a person tells the time, which no test could foresee. */
const TIME = /\s*It is \w+day\b[^\n]* \([^\s)]+\)\./;

const TEXT_FIELDS = new Set(['text', 'content', 'output']);

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  if (Array.isArray(value)) return value.flatMap(textsIn);
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([key, field]) => (TEXT_FIELDS.has(key) ? textsIn(field) : []));
}

async function send(response: ServerResponse, form: WireForm, { model, body }: Asked, reply: Reply): Promise<void> {
  if (reply.status) {
    return sendJson(response, reply.status, form.error(reply.message ?? 'refused', reply.code));
  }
  const answered = { id: `reply_${Date.now()}`, model, answer: reply };
  if (!body.stream) {
    if (reply.slowly) await pause(reply.slowly);
    return sendJson(response, 200, form.whole(answered));
  }
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  const events = form.events(answered) as { type?: string }[];
  const sent = reply.breaks ? events.slice(0, Math.ceil(events.length / 2)) : events;
  for (const event of sent) {
    if (reply.slowly) await pause(reply.slowly);
    if (event === events.at(-1)) await reply.endsAfter;
    if (response.destroyed) return;
    response.write(`${form.named ? `event: ${event.type}\n` : ''}data: ${JSON.stringify(event)}\n\n`);
  }
  if (reply.breaks === 'cut') response.destroy();
  else if (!reply.breaks) response.end(form.end);
}

function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}

if (import.meta.main) {
  const { values } = parseArgs({ options: { port: { type: 'string' }, replies: { type: 'string' } } });
  const replies = values.replies ? (JSON.parse(readFileSync(values.replies, 'utf8')) as Reply[]) : [];
  const { baseUrl } = await startModelServer({ port: Number(values.port ?? 0), replies });
  console.log(baseUrl);
}
