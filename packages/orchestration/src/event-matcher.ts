import type { EventSubscription, FiredEvent, Persona, Task } from '@corvelane/protocol';
import { isUnderFolder } from '@corvelane/protocol/model/paths/paths';
import { isPageEvent } from '@corvelane/protocol/model/work/events';
import type { Causes } from './causes.ts';
import type { Clock } from './clock.ts';
import { isTemplate } from './tasks/task-pages.ts';

/** How long pages must be left alone before those who listen to them hear of it. */
export const SETTLE_MS = 30_000;

export type TagsOf = (path: string) => readonly string[];

/** Whom a listener's events wake. */
interface Owner {
  /** The agent whose own doings it does not hear. */
  readonly agentId?: string | undefined;
  /** The conversation that it wakes, whose turns then count as led to by the events. */
  readonly threadId?: string | undefined;
}

/** Begins the work; it calls `runStarted` as soon as it does, and `runEnded` when it is over or came to nothing. */
type Fire = (events: readonly FiredEvent[]) => Promise<unknown>;

interface Entry {
  subscriptions: readonly EventSubscription[];
  owner: Owner;
  fire: Fire;
  /** By kind and path: of the same change the latest counts. */
  readonly pages: Map<string, FiredEvent>;
  discrete: FiredEvent[];
  stopTimer: (() => void) | null;
  live: boolean;
  /** Tells an older firing that ends late from the one that is going. */
  generation: number;
}

/** Hands what happens in the workspace to whoever listens, in batches, and never to one that is at work. */
export class EventMatcher {
  readonly #clock: Clock;
  readonly #causes: Causes;
  readonly #entries = new Map<string, Entry>();

  constructor(clock: Clock, causes: Causes) {
    this.#clock = clock;
    this.#causes = causes;
  }

  /** Registering a key again keeps what it has gathered. */
  register(key: string, subscriptions: readonly EventSubscription[], owner: Owner, fire: Fire): void {
    const entry = this.#entries.get(key);
    if (entry) Object.assign(entry, { subscriptions, owner, fire });
    else {
      const gathered = { pages: new Map<string, FiredEvent>(), discrete: [], stopTimer: null };
      this.#entries.set(key, { subscriptions, owner, fire, ...gathered, live: false, generation: 0 });
    }
  }

  unregister(key: string): void {
    this.#entries.get(key)?.stopTimer?.();
    this.#entries.delete(key);
  }

  unregisterAll(): void {
    for (const key of this.#entries.keys()) this.unregister(key);
  }

  isLive = (key: string): boolean => this.#entries.get(key)?.live ?? false;

  offer(event: FiredEvent, tagsOf: TagsOf): void {
    let tags: readonly string[] | undefined;
    const readOnce: TagsOf = (path) => (tags ??= tagsOf(path));
    const chain = this.#causes.ofEvent(event);
    for (const [key, entry] of this.#entries) {
      if (chain.has(key) || isOwnDoing(event, entry.owner)) continue;
      if (!entry.subscriptions.some((subscription) => subscriptionMatches(subscription, event, readOnce))) continue;
      hold(entry, event);
      if (entry.live) continue;
      if (isPageEvent(event.event)) this.#waitForQuiet(key, entry);
      else this.#deliver(key, entry, entry.discrete.splice(0));
    }
  }

  /** For events that their listener could not take up. The wait keeps a read that fails from being tried in a loop. */
  requeue(key: string, events: readonly FiredEvent[]): void {
    const entry = this.#entries.get(key);
    if (!entry || events.length === 0) return;
    for (const event of events) hold(entry, event);
    if (!entry.live) this.#waitForQuiet(key, entry);
  }

  runStarted(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry) return;
    entry.live = true;
    entry.generation += 1;
    entry.stopTimer?.();
    entry.stopTimer = null;
  }

  /** Hands over what came while the run went. */
  runEnded(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry) return;
    const events = takeAll(entry);
    if (events.length === 0) entry.live = false;
    else this.#deliver(key, entry, events);
  }

  #waitForQuiet(key: string, entry: Entry): void {
    entry.stopTimer?.();
    entry.stopTimer = this.#clock.later(SETTLE_MS, () => {
      entry.stopTimer = null;
      this.#deliver(key, entry, takeAll(entry));
    });
  }

  #deliver(key: string, entry: Entry, events: readonly FiredEvent[]): void {
    if (events.length === 0) return;
    const { threadId } = entry.owner;
    if (threadId !== undefined) this.#causes.noteThread(threadId, this.#causes.waking(key, events));
    const { generation } = entry;
    const wasLive = entry.live;
    const settle = (): void => {
      // Nothing began, so nothing will end either.
      if (entry.generation === generation) entry.live = false;
    };
    entry.fire(events).then(wasLive ? settle : undefined, (error: unknown) => {
      console.error(`what listens as ${key} could not be started`, error);
      settle();
    });
  }
}

/** Only the end of work that no event started may wake the agent that did it. */
function isOwnDoing({ event, actor, fromEventRun }: FiredEvent, { agentId }: Owner): boolean {
  if (agentId === undefined || actor?.kind !== 'agent' || actor.id !== agentId) return false;
  return !(event === 'task.finished' || event === 'run.failed') || fromEventRun === true;
}

function hold(entry: Entry, event: FiredEvent): void {
  if (isPageEvent(event.event)) entry.pages.set(JSON.stringify([event.event, event.path]), event);
  else entry.discrete.push(event);
}

function takeAll(entry: Entry): FiredEvent[] {
  const events = [...entry.pages.values(), ...entry.discrete];
  entry.pages.clear();
  entry.discrete = [];
  return events;
}

export function subscriptionMatches(
  { event: kind, in: folder, tag }: EventSubscription,
  event: FiredEvent,
  tagsOf: TagsOf,
): boolean {
  if (kind !== event.event) return false;
  if (!isPageEvent(kind)) return true;
  const { path } = event;
  if (path === undefined || (folder && !isUnderFolder(folder, path))) return false;
  return !tag || (event.tags ?? tagsOf(path)).includes(tag);
}

export const routineSubscribes = ({ routine, active }: Persona): boolean =>
  Boolean(routine?.on?.length) && active !== false;

export const taskSubscribes = (task: Task): boolean =>
  Boolean(task.on?.length) && !isTemplate(task) && !task.parent && !task.status && task.enabled;
