import { rename } from 'node:fs/promises';
import {
  emptyExternalAgentsState,
  ExternalAgentEntry,
  ExternalAgentsState,
  type ExternalAgentId,
} from '@corvelane/protocol/model/agents/external-agents';
import { Mutex, parseJsonAs, readFileIfPresent, writeFileAtomic } from '@corvelane/storage';

/**
 * What is remembered of the vendors' programs: the copies in use, sign-ins, models and tests. Unlike other state, a file
 * that cannot be read costs no request: the programs only seem not to be installed.
 */
export class ExternalAgentsStateStore {
  readonly #path: string;
  readonly #changes = new Mutex();

  constructor(path: string) {
    this.#path = path;
  }

  async read(): Promise<ExternalAgentsState> {
    try {
      return (await this.#stored()) ?? (await this.#changes.run(() => this.#usable()));
    } catch (error) {
      console.warn(`[external_state_read_failed] ${this.#path}`, error);
      return emptyExternalAgentsState();
    }
  }

  async entry(agentId: ExternalAgentId): Promise<ExternalAgentEntry> {
    return (await this.read()).agents[agentId] ?? ExternalAgentEntry.parse({});
  }

  /** A key without a value removes what the entry had under it. */
  patch(agentId: ExternalAgentId, patch: Partial<ExternalAgentEntry>): Promise<ExternalAgentEntry> {
    return this.#change((agents) => {
      const entry = ExternalAgentEntry.parse({ ...agents[agentId], ...patch });
      agents[agentId] = entry;
      return entry;
    });
  }

  remove(agentId: ExternalAgentId): Promise<void> {
    return this.#change((agents) => {
      delete agents[agentId];
    });
  }

  /** Fails, and writes nothing, while the file is there but cannot be read: what it holds would be lost. */
  #change<T>(change: (agents: ExternalAgentsState['agents']) => T): Promise<T> {
    return this.#changes.run(async () => {
      const state = await this.#usable();
      const result = change(state.agents);
      await writeFileAtomic(this.#path, JSON.stringify(state, null, 2));
      return result;
    });
  }

  /** Null for a file that says nothing we understand. */
  async #stored(): Promise<ExternalAgentsState | null> {
    const bytes = await readFileIfPresent(this.#path);
    if (!bytes) return emptyExternalAgentsState();
    const parsed = parseJsonAs(bytes.toString('utf8'), ExternalAgentsState);
    return parsed.ok ? parsed.value : null;
  }

  /** Only a change may set the file aside: beside one, a good file might have taken its place. */
  async #usable(): Promise<ExternalAgentsState> {
    const stored = await this.#stored();
    if (stored) return stored;
    const kept = `${this.#path}.unreadable-${Date.now()}`;
    await rename(this.#path, kept);
    console.warn(`[external_state_unreadable] ${this.#path} kept at ${kept}`);
    return emptyExternalAgentsState();
  }
}
