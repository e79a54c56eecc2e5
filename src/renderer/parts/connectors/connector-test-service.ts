import { computed, inject, Service, signal } from '@angular/core';
import type { Connector } from '@corvelane/protocol';
import { ownEntry } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import type { Answer } from '../../app/engine/contract.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { toggled } from '../../ui/behaviour/toggled.ts';

export interface ConnectorTestOptions {
  /** With "skip" nobody is asked, and a local program is not started. */
  consent?: 'ask' | 'skip';
}

interface ConnectorTestResult {
  ok: boolean;
  /** The sign-in no longer counts. */
  unauthorized: boolean;
  sentence: string;
}

const COULD_NOT_CONNECT = 'Could not connect.';

function testResultSentence({ ok, toolCount = 0, readOnlyCount = 0, error }: Answer<'connector.test'>): string {
  if (ok) return `Connected. ${toolCount} tools, ${readOnlyCount} of them read-only.`;
  return error || COULD_NOT_CONNECT;
}

/** Tries connectors out, and remembers how it went. */
@Service()
export class ConnectorTestService {
  readonly #engine = inject(EngineService);
  readonly #bridge = inject(BRIDGE);
  readonly #inFlight = signal<ReadonlySet<string>>(new Set());
  readonly #results = signal<ReadonlyMap<string, ConnectorTestResult>>(new Map());
  readonly #unreachable = signal<ReadonlySet<string>>(new Set());

  /**
   * What the shell knows of the sign-ins. Nothing is called connected that did not answer when it was last asked, or whose
   * program may not start here.
   */
  readonly connections = computed(() => {
    const connections = { ...this.#engine.connectorConnections() };
    for (const { connector } of this.#engine.connectors()) {
      if (!connector) continue;
      const { id, transport } = connector;
      const isRefused = transport === 'stdio' && !connections[id]?.allowed;
      if (isRefused || this.#unreachable().has(id)) connections[id] = { ...connections[id], connected: false };
    }
    return connections;
  });
  readonly inFlight = this.#inFlight.asReadonly();

  isFetching = (id: string): boolean => this.#inFlight().has(id);
  /** How the last test went, if none is under way. */
  resultFor = (id: string): ConnectorTestResult | null => this.#results().get(id) ?? null;

  clearResult(id: string): void {
    this.#results.update((results) => new Map([...results].filter(([other]) => other !== id)));
  }

  /** When the person wants to know. */
  fetch(connector: Connector, options: ConnectorTestOptions = {}): Promise<ConnectorTestResult> {
    return this.#whileInFlight(connector.id, () => this.dial(connector, options));
  }

  /** After a sign-in, a saved key or a new connector: tests it once it is connected. */
  async afterConnected(id: string, options: ConnectorTestOptions = {}): Promise<void> {
    if (this.isFetching(id)) return;
    await this.#whileInFlight(id, async () => {
      await this.#engine.refreshConnectors();
      await this.#engine.refreshConnectorConnections();
      const row = this.#engine.connectors().find(({ connector }) => connector?.id === id);
      if (!row?.connector || row.needs || !ownEntry(this.#engine.connectorConnections(), id)?.connected) return;
      await this.dial(row.connector, options);
    });
  }

  async dial(connector: Connector, options: ConnectorTestOptions = {}): Promise<ConnectorTestResult> {
    const result = await this.#dial(connector, options);
    this.#results.update((results) => new Map(results).set(connector.id, result));
    this.answered(connector.id, result.ok);
    return result;
  }

  /** For whoever has just asked a connector for something else. */
  answered(id: string, ok: boolean): void {
    this.#unreachable.update((ids) => toggled(ids, id, !ok));
  }

  async #dial(connector: Connector, { consent = 'ask' }: ConnectorTestOptions): Promise<ConnectorTestResult> {
    try {
      if (!(await this.mayStart(connector, consent))) {
        const sentence = `${connector.name} has not been approved to run on this computer. Click Test connection to approve it.`;
        return { ok: false, unauthorized: false, sentence };
      }
      const answer = await this.#engine.client['connector.test']({ id: connector.id });
      return { ok: answer.ok, unauthorized: answer.unauthorized === true, sentence: testResultSentence(answer) };
    } catch (error) {
      const sentence = error instanceof Error ? errorSentence(error) : COULD_NOT_CONNECT;
      return { ok: false, unauthorized: false, sentence };
    }
  }

  /** The person is asked about the program as the connector's page names it, which holds no secrets. */
  async mayStart(connector: Connector, consent: 'ask' | 'skip' = 'ask'): Promise<boolean> {
    const { id, transport, command, args = [], env = {}, source } = connector;
    if (transport !== 'stdio' || !command) return true;
    if (consent === 'skip') return false;
    return (await this.#bridge.connectorConsent(id, command, args, env, source?.pluginName)).granted;
  }

  async #whileInFlight<T>(id: string, work: () => Promise<T>): Promise<T> {
    this.clearResult(id);
    this.#inFlight.update((ids) => toggled(ids, id, true));
    try {
      return await work();
    } finally {
      this.#inFlight.update((ids) => toggled(ids, id, false));
    }
  }
}
