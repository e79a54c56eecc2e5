import { isEventEnvelope } from '@corvelane/protocol/ipc/event-envelope';
import type { EngineEvent, EngineEventType } from '@corvelane/protocol/ipc/events';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { EngineConnection } from './connection/connection.ts';
import { inBackground } from './connection/reads.ts';

export type Read = () => Promise<unknown>;
type Hearing = { readonly [Type in EngineEventType]?: (event: Extract<EngineEvent, { type: Type }>) => void };

/** One part of what a window knows of its workspace: all that belongs to it, in one place. */
export interface Concern<Offers extends object> {
  /** What screens read and do. */
  readonly offers: Offers;
  /** What it does when the engine tells of something; a function hears everything. */
  readonly hears?: Hearing | ((event: EngineEvent) => void);
  /** What the first screen shows, which waits for it. Read at every connection, as all reads are. */
  readonly first?: readonly Read[];
  /** What can come while the person already works. */
  readonly later?: readonly Read[];
}

export type Concerns = ReturnType<typeof engineConcerns>;

/** Brings the engine's events to the concerns that joined, and knows what they read. */
export function engineConcerns({ onMessage, ready }: EngineConnection) {
  const screens = new Emitter<EngineEvent>('An event of the engine could not be handled');
  const joined = new Emitter<EngineEvent>('An event of the engine was not taken in');
  const first: Read[] = [];
  const later: Read[] = [];
  onMessage((message) => {
    if (!isEventEnvelope(message)) return;
    // Screens first: they may compare what they show with what is new.
    screens.emit(message.event);
    joined.emit(message.event);
  });

  return {
    first,
    later,
    onEngineEvent: screens.on,
    /** A concern of some screens joins when the first of them is shown. */
    join: <Offers extends object>(concern: Concern<Offers>): Offers => {
      const { offers, hears } = concern;
      if (typeof hears === 'function') joined.on(hears);
      else if (hears) joined.on((event) => (hears[event.type] as ((event: EngineEvent) => void) | undefined)?.(event));
      first.push(...(concern.first ?? []));
      later.push(...(concern.later ?? []));
      if (ready()) {
        for (const read of [...(concern.first ?? []), ...(concern.later ?? [])]) inBackground('A first read', read());
      }
      return offers;
    },
  };
}
