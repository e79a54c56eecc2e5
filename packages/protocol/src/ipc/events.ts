// What the engine tells the windows without being asked.
import { z } from '../util/schema.ts';
import { cloudEvents } from './events/cloud-events.ts';
import { pluginEvents } from './events/plugin-events.ts';
import { runEvents } from './events/run-events.ts';
import { serviceEvents } from './events/service-events.ts';
import { workEvents } from './events/work-events.ts';
import { workspaceEvents } from './events/workspace-events.ts';

export { RunStreamEvent } from './events/run-events.ts';

/**
 * `type` picks the one schema that an event is checked against, so a name may stand in only one of
 * the six lists. Events of a list that is not spread here would be refused as unknown.
 */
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
