import { isObject } from '../util/objects.ts';
import type { EngineEvent } from './events.ts';

/** The only form in which an event crosses a port. Neither end checks it: the engine must produce what the schema says. */
export interface EngineEventEnvelope {
  channel: 'event';
  event: EngineEvent;
}

export const isEventEnvelope = (message: unknown): message is EngineEventEnvelope =>
  isObject(message) && message.channel === 'event';
