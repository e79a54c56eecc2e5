// What led to what. A listener that an event wakes does things that are events again; without a memory of the way that
// they came, two agents that listen to each other would wake each other for ever.
import type { AgentRun, FiredEvent } from '@corvelane/protocol';
import type { Clock } from './clock.ts';

/** The keys of all listeners on the way. */
export type Chain = ReadonlySet<string>;

const NONE: Chain = new Set();

/** What an agent wrote may be told a moment after its run is over. */
const ECHO_MS = 60_000;
const MOST_REMEMBERED = 1000;

const union = (chains: readonly Chain[]): Chain => {
  const longer = chains.filter(({ size }) => size > 0);
  return longer.length > 1 ? new Set(longer.flatMap((chain) => [...chain])) : (longer[0] ?? NONE);
};

export class Causes {
  readonly #clock: Clock;
  readonly #ofEvent = new WeakMap<FiredEvent, Chain>();
  readonly #ofOccurrence = new Map<string, Chain>();
  readonly #ofThread = new Map<string, Chain>();
  readonly #ofRun = new Map<string, { agentId: string; chain: Chain }>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  ofOccurrence = (id: string): Chain => this.#ofOccurrence.get(id) ?? NONE;
  ofThread = (id: string): Chain => this.#ofThread.get(id) ?? NONE;
  ofRun = (id: string): Chain => this.#ofRun.get(id)?.chain ?? NONE;

  /** A page's event names only its agent, so it counts as coming from everything that this agent is at. */
  ofEvent(event: FiredEvent): Chain {
    const known = this.#ofEvent.get(event);
    if (known || event.actor?.kind !== 'agent') return known ?? NONE;
    const { id } = event.actor;
    return union([...this.#ofRun.values()].filter(({ agentId }) => agentId === id).map(({ chain }) => chain));
  }

  /** The way to a listener that these events wake, itself included. */
  waking = (key: string, events: readonly FiredEvent[]): Chain =>
    union([new Set([key]), ...events.map((event) => this.ofEvent(event))]);

  noteEvent(event: FiredEvent, chain: Chain): FiredEvent {
    this.#ofEvent.set(event, chain);
    return event;
  }

  noteOccurrence(id: string, chain: Chain): void {
    if (chain.size > 0) this.#ofOccurrence.set(id, chain);
  }

  occurrenceEnded(id: string): void {
    this.#ofOccurrence.delete(id);
  }

  noteThread(id: string, chain: Chain): void {
    this.#ofThread.delete(id);
    if (chain.size > 0) this.#ofThread.set(id, chain);
    if (this.#ofThread.size > MOST_REMEMBERED) this.#ofThread.delete(this.#ofThread.keys().next().value!);
  }

  /** A run goes on from its occurrence, or from what its conversation was woken by. A person's word begins anew. */
  runStarted({ id, agentId, threadId, trigger, occurrenceId }: AgentRun, woken: Chain = NONE): void {
    const before = trigger === 'chat' ? NONE : this.ofThread(threadId);
    const chain = union([woken, before, occurrenceId === undefined ? NONE : this.ofOccurrence(occurrenceId)]);
    this.noteThread(threadId, chain);
    if (chain.size > 0) this.#ofRun.set(id, { agentId, chain });
  }

  runEnded({ id }: AgentRun): void {
    if (this.#ofRun.has(id)) this.#clock.later(ECHO_MS, () => void this.#ofRun.delete(id));
  }
}
