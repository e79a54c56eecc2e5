import type { Connector } from '@corvelane/protocol';
import { stdioCommandHash } from '@corvelane/protocol/model/connectors/command-hash';
import type { ConnectorSessions, ListedTools } from '../connector-setup.ts';
import type { ToolAnswer } from '../tools/tool-result.ts';
import { launchOf, noPlugins, type PluginGate, type PluginLaunch } from './plugin-gate.ts';
import { credentialsOf } from './secrets.ts';
import { ConnectorSessionError, SessionForgotten } from './session-error.ts';
import type { Session, SessionOptions } from './session.ts';

const IDLE_MS = 5 * 60_000;
const CALL_TIMEOUT_MS = 60_000;
const PATIENCE_MS = 60_000;
/** So long a turn waits for a server no more than once in a while. */
const LONG_MS = 5_000;

export interface PoolOptions extends Omit<SessionOptions, 'patienceMs'> {
  readonly plugins?: PluginGate;
  /** Told when a server turns down the credentials that we have; settles when there may be better ones. */
  readonly onRefused?: (connector: Connector) => Promise<void>;
  readonly patienceMs?: number;
  readonly callTimeoutMs?: number;
  readonly idleMs?: number;
  readonly now?: () => number;
}

interface Entry {
  readonly session: Promise<Session>;
  /** What the person saw of it. A changed connector is another one. */
  readonly definition: string;
  readonly giveUp: () => void;
  lastUsed: number;
}

/** Keeps one session open for each connector, for as long as it is used. */
export class SessionPool implements ConnectorSessions {
  readonly callTimeoutMs: number;
  readonly #options: PoolOptions;
  readonly #idleMs: number;
  readonly #now: () => number;
  readonly #entries = new Map<string, Entry>();
  readonly #sweep: NodeJS.Timeout;
  readonly #renewals = new Map<string, Promise<void>>();
  readonly #keptWaiting = new Map<string, { definition: string; until: number; failure: unknown }>();
  #closed = false;

  constructor(options: PoolOptions) {
    this.#options = options;
    this.callTimeoutMs = options.callTimeoutMs ?? CALL_TIMEOUT_MS;
    // A session that an agent waits for is not idle.
    this.#idleMs = Math.max(options.idleMs ?? IDLE_MS, this.callTimeoutMs);
    this.#now = options.now ?? Date.now;
    this.#sweep = setInterval(() => void this.#endIdle(), this.#idleMs).unref();
  }

  /** Whoever asks while the session is still opening gets the same one. */
  async acquire(connector: Connector): Promise<Session> {
    const { id, name } = connector;
    const launch = await this.#allowed(connector);
    if (this.#closed) throw new ConnectorSessionError(`${name} could not be reached: the workspace is closing`);
    const definition = definitionOf(connector);
    const now = this.#now();
    const entry = this.#entries.get(id);
    if (entry && entry.definition === definition && now - entry.lastUsed < this.#idleMs) {
      entry.lastUsed = now;
      return entry.session;
    }
    void this.invalidate(id);
    const given = new AbortController();
    const fresh: Entry = {
      session: this.#open(connector, launch, given.signal),
      definition,
      giveUp: () => given.abort(),
      lastUsed: now,
    };
    this.#entries.set(id, fresh);
    const forget = (): void => {
      if (this.#entries.get(id) === fresh) this.#entries.delete(id);
    };
    fresh.session.then(({ lost }) => {
      lost.addEventListener('abort', forget, { once: true });
      if (lost.aborted) forget();
    }, forget);
    return fresh.session;
  }

  async listAll(connector: Connector, { forTurn = false } = {}): Promise<ListedTools> {
    const { id } = connector;
    const definition = definitionOf(connector);
    const asked = this.#now();
    const lately = this.#keptWaiting.get(id);
    if (forTurn && lately?.definition === definition && asked < lately.until) throw lately.failure;
    this.#keptWaiting.delete(id);
    try {
      return await this.#with(connector, (session) => session.listTools());
    } catch (failure) {
      // It may still be at it.
      await this.invalidate(id);
      const now = this.#now();
      if (now - asked >= LONG_MS) this.#keptWaiting.set(id, { definition, until: now + this.#idleMs, failure });
      throw failure;
    }
  }

  callTool(connector: Connector, name: string, args = {}, signal?: AbortSignal): Promise<ToolAnswer> {
    return this.#with(connector, (session) => session.callTool(name, args, signal));
  }

  invalidate(connectorId: string): Promise<void> {
    const entry = this.#entries.get(connectorId);
    this.#entries.delete(connectorId);
    entry?.giveUp();
    return entry ? entry.session.then((session) => session.close()).catch(() => undefined) : Promise.resolve();
  }

  async invalidateWhere(matches: (connectorId: string) => boolean): Promise<void> {
    await Promise.all([...this.#entries.keys()].filter(matches).map((id) => this.invalidate(id)));
  }

  async closeAll(): Promise<void> {
    this.#closed = true;
    clearInterval(this.#sweep);
    await this.invalidateWhere(() => true);
  }

  /**
   * Credentials may have been renewed since the session opened, or be renewed now that the shell hears of it. The
   * server did nothing with a call that it refused, so it can be made again.
   */
  async #with<T>(connector: Connector, use: (session: Session) => Promise<T>): Promise<T> {
    const { secrets } = this.#options;
    const had = credentialsOf(connector, secrets);
    const renewed = (): boolean => credentialsOf(connector, secrets) !== had;
    try {
      return await this.#inSession(connector, use);
    } catch (error) {
      if (!(error instanceof ConnectorSessionError) || error.code !== 'refused') throw error;
      await this.invalidate(connector.id);
      if (!renewed()) await this.#renew(connector);
      if (!renewed() || isSignedOut(connector, secrets)) throw error;
      return this.#inSession(connector, use);
    }
  }

  /** A new one takes the place of a session that the server has forgotten. */
  async #inSession<T>(connector: Connector, use: (session: Session) => Promise<T>): Promise<T> {
    try {
      return await use(await this.acquire(connector));
    } catch (error) {
      if (!(error instanceof SessionForgotten)) throw error;
      return use(await this.acquire(connector));
    }
  }

  /** Calls that are refused together are told as one. */
  async #renew(connector: Connector): Promise<void> {
    const { id } = connector;
    const renewal = this.#renewals.get(id) ?? this.#options.onRefused?.(connector) ?? Promise.resolve();
    this.#renewals.set(id, renewal);
    try {
      await renewal;
    } finally {
      this.#renewals.delete(id);
    }
  }

  /** Asked each time, so that nothing goes on that the person has stopped meanwhile. */
  async #allowed(connector: Connector): Promise<PluginLaunch | null> {
    try {
      const launch = await launchOf(this.#options.plugins ?? noPlugins, connector);
      this.#ensureConsented(connector);
      return launch;
    } catch (error) {
      await this.invalidate(connector.id);
      throw error;
    }
  }

  #ensureConsented({ id, name, transport, command, args, env }: Connector): void {
    if (transport !== 'stdio') return;
    if (!command) throw new ConnectorSessionError(`${name} has no command configured for stdio`);
    if (this.#options.secrets.consented(id, stdioCommandHash(command, args, env))) return;
    throw new ConnectorSessionError(`You did not approve running ${name} on this computer, so it cannot connect.`, {
      code: 'not-consented',
    });
  }

  async #open(connector: Connector, launch: PluginLaunch | null, given: AbortSignal): Promise<Session> {
    // The protocol's client is heavy, and most turns call no connector.
    const { Session } = await import('./session.ts');
    const { patienceMs = PATIENCE_MS, plugins = noPlugins } = this.#options;
    const session = new Session(connector, { ...this.#options, patienceMs });
    given.addEventListener('abort', () => void session.close(), { once: true });
    try {
      given.throwIfAborted();
      await session.open(launch);
    } catch (error) {
      if (launch) plugins.launchFailed(connector, launch);
      throw error;
    }
    if (launch) plugins.launched(connector, launch);
    return session;
  }

  #endIdle(): Promise<void> {
    const isIdle = ({ lastUsed }: Entry): boolean => this.#now() - lastUsed >= this.#idleMs;
    return this.invalidateWhere((id) => isIdle(this.#entries.get(id)!));
  }
}

const isSignedOut = ({ id, auth }: Connector, secrets: PoolOptions['secrets']): boolean =>
  (auth === 'oauth' || auth === 'own-app') && !secrets.accessToken(id);

const definitionOf = ({ transport, url, headers, auth, command, args, env }: Connector): string =>
  JSON.stringify([transport, url, headers, auth, command, args, env]);
