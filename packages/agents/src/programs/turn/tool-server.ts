// Offers a turn's tools to the program that runs it, on this computer and to that program alone.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isObject, textField } from '@corvelane/protocol';
import { MCP_SERVER_NAME } from '@corvelane/protocol/model/agents/external-agents';
import { domainOf } from '@corvelane/protocol/model/network/domains';
import { reasonOf } from '@corvelane/storage';
import { localhostHostValidation, toNodeHandler } from '@modelcontextprotocol/node';
import { createMcpHandler, McpServer, type CallToolResult } from '@modelcontextprotocol/server';
import type { Tool } from 'ai';
import { ASK_USER_TOOL, READ_URL_TOOL } from '../../actions/derive.ts';
import { awaitingReview } from '../../tools/reach/review.ts';
import type { OfferedTool } from './offered-tools.ts';

/** A page may be written whole. */
const MAX_REQUEST_BYTES = 32 * 1024 * 1024;

/** News of a call that the program makes. */
export interface OwnToolCall {
  /**
   * Made anew for each call and the same in its start and its outcome, which is how the two are
   * matched.
   */
  readonly callId: string;
  readonly name: string;
  readonly args: unknown;
  /** It waits for the person, and does not run in this turn. */
  readonly waits?: true;
  /** Absent at its start. */
  readonly outcome?: { readonly output: unknown } | { readonly errorText: string };
}

interface ToolServerOptions {
  readonly runId: string;
  /** Tools that run only once the person allowed it, beside those that say so by themselves. */
  readonly asking: ReadonlySet<string>;
  readonly onToolCall: (call: OwnToolCall) => void;
  readonly onError: (error: Error) => void;
}

export interface ToolServer {
  readonly servers: readonly { readonly name: string; readonly url: string }[];
  /** Whoever has it can use the tools. */
  readonly bearer: string;
  /** Ends all calls that still run. */
  readonly close: () => Promise<void>;
}

/**
 * Used for the routes and for the URLs given out, so the two cannot drift apart: a server named
 * linear is at /mcp/linear.
 */
const pathFor = (server: string): string => (server === MCP_SERVER_NAME ? '/mcp' : `/mcp/${server}`);

/**
 * Puts one HTTP listener in front of one MCP handler for each server name. It resolves once the
 * port is open; from then on the caller has to call close, which also aborts the tools that still
 * run.
 */
export async function startToolServer(tools: readonly OfferedTool[], options: ToolServerOptions): Promise<ToolServer> {
  const { runId, onError } = options;
  const bearer = randomBytes(32).toString('hex');
  // One signal for all calls of the turn; close aborts it.
  const over = new AbortController();
  // The turn's own server comes first and exists even without tools. The Set leaves one entry for
  // a connector with many tools.
  const names = [...new Set([MCP_SERVER_NAME, ...tools.map(({ server }) => server)])];
  const routes = new Map(
    names.map((name) => {
      const served = tools.filter(({ server }) => server === name);
      const handler = createMcpHandler(
        () => {
          // Each call of this factory builds a new McpServer and registers the same tools on it,
          // so what must outlast one, such as the abort signal, is kept outside.
          const server = new McpServer({ name, title: `Corvelane run ${runId}`, version: '1.0.0' });
          for (const offered of served) {
            const { wireName, description, inputSchema } = offered;
            server.registerTool(wireName, { ...(description && { description }), inputSchema }, (args) =>
              answerCall(offered, args, options, over.signal),
            );
          }
          return server;
        },
        { onerror: onError, maxRequestBodySize: MAX_REQUEST_BYTES },
      );
      const answer = toNodeHandler(handler, { onerror: onError, maxRequestBodySize: MAX_REQUEST_BYTES });
      return [pathFor(name), { answer, close: handler.close }];
    }),
  );
  const isLocal = localhostHostValidation();

  const server = createServer((request, response) => {
    // The token is checked first, so a caller without it gets 401 for any path and cannot tell
    // which ones exist.
    if (!carries(request, bearer)) return refuse(response, 401);
    // Paths match exactly once the query is cut off: /mcp?x finds the route of /mcp, while /mcp/
    // finds none.
    const route = routes.get(request.url?.split('?')[0] ?? '');
    if (!route) return refuse(response, 404);
    // On a foreign Host header isLocal has already answered with 403 itself, so nothing may be
    // written after it.
    if (isLocal(request, response)) route.answer(request, response).catch(onError);
  });
  // Port 0 lets the system choose a free one, which is known only after the listening event. If
  // the server cannot listen, `once` rejects and so does startToolServer.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;

  let closing: Promise<void> | undefined;
  async function close(): Promise<void> {
    // The abort goes first, so that running tools hear of the end before their connections are
    // cut.
    over.abort();
    // Listens before the server is told to close, so that the event cannot be missed.
    const closed = once(server, 'close');
    server.close();
    // The close event waits for open connections, and a call that still runs would hold one.
    server.closeAllConnections();
    await Promise.all([closed, ...[...routes.values()].map((route) => route.close())]);
  }
  return {
    servers: names.map((name) => ({ name, url: `http://127.0.0.1:${port}${pathFor(name)}` })),
    bearer,
    // Later calls get the first one's promise. A second run would wait for a close event that has
    // already passed.
    close: () => (closing ??= close()),
  };
}

/**
 * Without a header, or with another scheme, the given token is empty and fails by its length. The
 * lengths must be compared first, because timingSafeEqual throws when they differ.
 */
function carries({ headers: { authorization = '' } }: IncomingMessage, bearer: string): boolean {
  const given = Buffer.from(/^bearer (.*)$/i.exec(authorization)?.[1] ?? '');
  const expected = Buffer.from(bearer);
  return given.length === expected.length && timingSafeEqual(given, expected);
}

const refuse = (response: ServerResponse, status: number): void =>
  void response.writeHead(status, { 'content-type': 'application/json' }).end('{}');

/**
 * Tells of a call once if it has to wait for the person, otherwise at its start and again with its
 * outcome. The program gets an answer in each of these cases.
 */
async function answerCall(
  { name, tool }: OfferedTool,
  args: unknown,
  { asking, onToolCall }: ToolServerOptions,
  signal: AbortSignal,
): Promise<CallToolResult> {
  const call = { callId: crypto.randomUUID(), name, args };
  // A tool named in `asking` is not asked for its own opinion.
  if (asking.has(name) || (await asksByItself(tool, args, call.callId))) {
    onToolCall({ ...call, waits: true });
    return toMcpResult(recordedText(name, args));
  }
  onToolCall(call);
  try {
    const output = await callLoopTool(name, tool, args, { toolCallId: call.callId, abortSignal: signal });
    onToolCall({ ...call, outcome: { output } });
    return toMcpResult(output);
  } catch (error) {
    // The program gets the failure as a result marked isError, with the same words as the news, so
    // its model can read them and go on.
    const errorText = reasonOf(error);
    onToolCall({ ...call, outcome: { errorText } });
    return { ...toMcpResult(errorText), isError: true };
  }
}

/**
 * needsApproval may be a flag or a function of the arguments; absent counts as no. The function
 * sees an empty message list, so it can judge by the arguments alone.
 */
async function asksByItself({ needsApproval }: Tool, args: unknown, toolCallId: string): Promise<boolean> {
  if (typeof needsApproval !== 'function') return needsApproval === true;
  return needsApproval(args as never, { toolCallId, messages: [], context: undefined as never });
}

/** The program's turn cannot wait for the person, so it is told to end it. */
function recordedText(name: string, args: unknown): string {
  if (name === ASK_USER_TOOL) {
    return "Your question is recorded. End your turn; the person's answer arrives as the next message.";
  }
  const page = name === READ_URL_TOOL;
  // For a page the person is asked about its domain, for other tools about the call by its name. A
  // missing url goes on as an empty string.
  const what = page ? `request to read ${domainOf(textField(args, 'url') ?? '')}` : `proposal to call ${name}`;
  const next = `If they approve, the ${page ? 'page' : 'result'} arrives as the next message.`;
  return `${awaitingReview(`Recorded a ${what}.`)} ${next}`;
}

/** Runs one of the turn's tools outside of our own loop. */
export async function callLoopTool(
  name: string,
  { execute }: Tool,
  args: unknown,
  call: { readonly toolCallId: string; readonly abortSignal: AbortSignal },
): Promise<unknown> {
  if (!execute) throw new Error(`${name} has no implementation.`);
  // There is no conversation to hand over here, so tools get no messages and an undefined context.
  return execute(args as never, { ...call, messages: [], context: undefined as never });
}

type Block = CallToolResult['content'][number];

export function toMcpResult(output: unknown): CallToolResult {
  // A connector's answer, which came in this form.
  if (isObject(output) && Array.isArray(output['content'])) return output as CallToolResult;
  // An array gives one block for each part, so an empty one gives no content. Anything else
  // becomes a single text block.
  return { content: Array.isArray(output) ? output.map(blockOf) : [textBlock(output)] };
}

/** The same for a program that is told of it in words. */
export const textOfResult = (output: unknown): string =>
  toMcpResult(output)
    .content.map((block) => (block.type === 'text' ? block.text : `[${block.type}]`))
    .join('\n');

/**
 * A string stays without quotes. JSON.stringify returns undefined for undefined or a function, and
 * String then supplies the text.
 */
const textBlock = (value: unknown): Block => ({
  type: 'text',
  text: typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value)),
});

/**
 * A picture needs both data and mediaType, which MCP calls mimeType. An image part that lacks
 * either, like a part of an unknown type, is passed on as its JSON.
 */
function blockOf(part: unknown): Block {
  const [data, mimeType, text] = ['data', 'mediaType', 'text'].map((key) => textField(part, key));
  const type = isObject(part) ? part['type'] : undefined;
  if (type === 'image' && data !== undefined && mimeType !== undefined) return { type, data, mimeType };
  return textBlock(type === 'text' && text !== undefined ? text : part);
}
