// What the engine tells the windows without being asked.
import { isObject } from '../util/objects.ts';
import { z } from '../util/schema.ts';
import { cloudEvents } from './events/cloud-events.ts';
import { pluginEvents } from './events/plugin-events.ts';
import { runEvents } from './events/run-events.ts';
import { serviceEvents } from './events/service-events.ts';
import { workEvents } from './events/work-events.ts';
import { workspaceEvents } from './events/workspace-events.ts';

export { PLUGIN_EDITOR_CONTEXT_KEY_MAX } from './events/plugin-events.ts';
export { RunStreamEvent } from './events/run-events.ts';

export const EngineEvent = z.discriminatedUnion('type', [
  ...workspaceEvents,
  ...runEvents,
  ...workEvents,
  ...serviceEvents,
  ...pluginEvents,
  ...cloudEvents,
]);
export type EngineEvent = z.infer<typeof EngineEvent>;
export type EngineEventType = EngineEvent['type'];

/** The only form in which an event crosses a port. Neither end checks it: the engine must produce what the schema says. */
export interface EngineEventEnvelope {
  channel: 'event';
  event: EngineEvent;
}

export const isEventEnvelope = (message: unknown): message is EngineEventEnvelope =>
  isObject(message) && message.channel === 'event';
