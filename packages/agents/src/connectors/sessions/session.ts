import type { Connector } from '@corvelane/protocol';
import { CachedToolDefinition, signInToolNames } from '@corvelane/protocol/model/connectors/connectors';
import { systemReason } from '@corvelane/protocol/util/system-reason';
import { reasonOf } from '@corvelane/storage';
import {
  Client,
  SSEClientTransport,
  SdkHttpError,
  SseError,
  StreamableHTTPClientTransport,
  type Transport,
} from '@modelcontextprotocol/client';
import type { ListedTools } from '../connector-setup.ts';
import type { ToolAnswer } from '../tools/tool-result.ts';
import { limited } from './message-limit.ts';
import type { PluginLaunch } from './plugin-gate.ts';
import { programStart, type ProgramPlaces } from './program-launch.ts';
import { ProgramTransport } from './program-transport.ts';
import { remoteTarget } from './remote-target.ts';
import { FilledSecrets, type ConnectorSecrets } from './secrets.ts';
import { ConnectorSessionError, isUnauthorized, SessionForgotten } from './session-error.ts';

/** The longest that a timer can wait. Whoever calls a tool has a limit of their own. */
const NO_LIMIT_MS = 2 ** 31 - 1;
const MOST_TOOLS = 5_000;
const MOST_PAGES = 1_000;
const LONGEST_MESSAGE = 300;
const REFUSED = 'its server refused the sign-in or key';

/** An answer that is no JSON, or no message of the protocol. */
const isNonsense = (error: unknown): boolean =>
  error instanceof SyntaxError || (error instanceof Error && error.name.endsWith('ZodError'));

export interface SessionOptions {
  readonly secrets: ConnectorSecrets;
  readonly places: ProgramPlaces;
  readonly appVersion: string;
  readonly fetch?: typeof fetch | undefined;
  /** How long the server has to open a session, and to list its tools. */
  readonly patienceMs: number;
}

/** An open session with a connector's server, whatever the way to it. */
export class Session {
  readonly #connector: Connector;
  readonly #options: SessionOptions;
  readonly #filled: FilledSecrets;
  readonly #client: Client;
  #transport: Transport | null = null;
  /** How often the server turned our credentials down. Not every transport says so in its errors. */
  #refusals = 0;
  readonly #lost = new AbortController();
  readonly #over = new AbortController();

  constructor(connector: Connector, options: SessionOptions) {
    this.#connector = connector;
    this.#options = options;
    this.#filled = new FilledSecrets((name) => options.secrets.get(connector.id, name));
    this.#client = new Client({ name: 'Corvelane', version: options.appVersion });
    this.#over.signal.addEventListener('abort', () => this.#lost.abort(), { once: true });
    this.#client.onclose = () => this.#over.abort();
    this.#client.onerror = (error) => {
      // That transport connects again by itself, to a server that then knows nothing of the session.
      if (error instanceof SseError) this.#over.abort();
    };
  }

  /** Aborts when nobody new should use the session. What was asked before may still be answered. */
  get lost(): AbortSignal {
    return this.#lost.signal;
  }

  /** Only a session that opened can be used. One that did not leaves nothing running. */
  async open(launch: PluginLaunch | null): Promise<void> {
    try {
      this.#transport = this.#transportFor(launch);
      await this.#asking(this.#client.connect(this.#transport, { timeout: NO_LIMIT_MS }), this.#options.patienceMs);
    } catch (error) {
      await this.close();
      if (error instanceof ConnectorSessionError && error.code !== 'refused') throw error;
      const { message } = this.#inOwnWords(error);
      throw new ConnectorSessionError(`${this.#connector.name} could not be reached: ${message}`, {
        ...(isUnauthorized(error) && { unauthorized: true, code: 'refused' }),
      });
    }
  }

  async listTools(): Promise<ListedTools> {
    const defs = await this.#asking(this.#allPages(), this.#options.patienceMs);
    const { name, version } = this.#client.getServerVersion() ?? {};
    return this.#filled.hideIn({
      defs,
      instructions: this.#client.getInstructions(),
      ...(name !== undefined && { serverInfo: { name, version } }),
    });
  }

  async callTool(name: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<ToolAnswer> {
    const call = { method: 'tools/call' as const, params: { name, arguments: args } };
    const answer = await this.#asking(this.#client.request(call, { timeout: NO_LIMIT_MS, ...(signal && { signal }) }));
    return this.#filled.hideIn(answer as ToolAnswer);
  }

  async close(): Promise<void> {
    this.#over.abort();
    // The client does not close what it did not finish opening.
    await Promise.allSettled([this.#client.close(), this.#transport?.close()]);
  }

  #transportFor(launch: PluginLaunch | null): Transport {
    const { secrets, places } = this.#options;
    const { transport } = this.#connector;
    if (transport === 'stdio') {
      const start = programStart(this.#connector, places, launch, this.#filled);
      return new ProgramTransport(start, () => this.#lost.abort());
    }
    const { url, headers } = remoteTarget(this.#connector, secrets, this.#filled);
    const options = { requestInit: { headers }, fetch: this.#fetch };
    return transport === 'sse' ? new SSEClientTransport(url, options) : new StreamableHTTPClientTransport(url, options);
  }

  #fetch = async (url: string | URL, init?: RequestInit): Promise<Response> => {
    const response = await (this.#options.fetch ?? fetch)(url, init);
    if (response.status === 401) this.#refusals += 1;
    return limited(response);
  };

  async #allPages(): Promise<CachedToolDefinition[]> {
    if (!this.#client.getServerCapabilities()?.tools) return [];
    const hidden = new Set(signInToolNames(this.#connector));
    const found = new Map<string, CachedToolDefinition>();
    const seen = new Set<string | undefined>();
    let cursor: string | undefined;
    do {
      seen.add(cursor);
      if (found.size > MOST_TOOLS || seen.size > MOST_PAGES) throw new Error('its list of tools has no end');
      const params = cursor === undefined ? {} : { cursor };
      // oxlint-disable-next-line no-await-in-loop -- each page tells where the next one begins
      const page = await this.#client.request({ method: 'tools/list', params }, { timeout: NO_LIMIT_MS });
      for (const tool of page.tools) {
        if (!hidden.has(tool.name) && !found.has(tool.name)) found.set(tool.name, CachedToolDefinition.parse(tool));
      }
      cursor = page.nextCursor;
    } while (cursor !== undefined && !seen.has(cursor));
    return [...found.values()];
  }

  /** Waits for the server, but not longer than it may take nor than the session lasts. */
  async #asking<T>(answer: Promise<T>, longestMs = NO_LIMIT_MS): Promise<T> {
    const refusals = this.#refusals;
    const silent = Promise.withResolvers<never>();
    const seconds = Math.round(longestMs / 1_000);
    const timer = setTimeout(() => silent.reject(new Error(`it did not answer within ${seconds} seconds`)), longestMs);
    // The answer may be a failure that says more, and just on its way.
    const end = (): void => void setImmediate(() => silent.reject(new Error('its session ended')));
    this.#over.signal.addEventListener('abort', end, { once: true });
    if (this.#over.signal.aborted) end();
    try {
      return await Promise.race([answer, silent.promise]);
    } catch (error) {
      if (this.#refusals > refusals) throw new ConnectorSessionError(REFUSED, { unauthorized: true, code: 'refused' });
      const told = this.#inOwnWords(error);
      if (!this.#isForgotten(error)) throw told;
      void this.close();
      throw new SessionForgotten(told.message);
    } finally {
      clearTimeout(timer);
      this.#over.signal.removeEventListener('abort', end);
    }
  }

  /** Servers say so in one of two ways. */
  #isForgotten(error: unknown): boolean {
    const hasSession = this.#transport?.sessionId !== undefined;
    return hasSession && error instanceof SdkHttpError && (error.status === 404 || error.status === 400);
  }

  /** Errors quote what they failed with, such as an address or all of an answer. */
  #inOwnWords(error: unknown): Error {
    if (error instanceof ConnectorSessionError) return error;
    const reason =
      (this.#transport instanceof ProgramTransport && this.#transport.end) ||
      (isNonsense(error) ? 'its answer makes no sense' : (systemReason(error) ?? reasonOf(error)));
    const message = this.#filled.hide(reason).replace(/\s+/g, ' ').trim();
    return new Error(message.length > LONGEST_MESSAGE ? `${message.slice(0, LONGEST_MESSAGE - 1)}…` : message);
  }
}
