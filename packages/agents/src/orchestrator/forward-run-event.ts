/*
 * Turns the events of a run into engine events and calls the caller's hooks at its start, deferral
 * and end. `emitRunEnded` is shared with callers that end a run from outside, so both ways tell
 * the same two events.
 */
import type { AgentRun, EngineEvent, RunErrorKind } from '@corvelane/protocol';
import type { Emitter } from '@corvelane/storage';
import type { AgentRunEvent } from '../runtime/run/run-events.ts';

interface RunHooks {
  readonly onStarted?: (run: AgentRun) => void;
  readonly onDeferred?: (run: AgentRun, reason: RunErrorKind) => void;
  readonly onDone?: (run: AgentRun) => void;
}

/** Tells every window what a run does. */
export function forwardRunEvent(
  events: Emitter<EngineEvent>,
  agentId: string,
  event: AgentRunEvent,
  hooks: RunHooks = {},
): void {
  switch (event.type) {
    case 'started':
      // Emitted before the hook, so listeners know of the run by the time the caller acts on it.
      events.emit({ type: 'run.updated', run: event.run });
      return hooks.onStarted?.(event.run);
    case 'deferred':
      // Nothing is emitted for a deferral; only the hook hears of it.
      return hooks.onDeferred?.(event.run, event.reason);
    case 'done':
      emitRunEnded(events, event.run);
      return hooks.onDone?.(event.run);
    case 'text':
      // The spread comes first, so that the new `type` replaces the run's own.
      return events.emit({ ...event, type: 'run.text', agentId });
    case 'reasoning':
      return events.emit({ ...event, type: 'run.reasoning', agentId });
    case 'tool':
      return events.emit({ ...event, type: 'run.tool', agentId });
    case 'tool-progress':
      return events.emit({ ...event, type: 'run.toolProgress' });
    case 'tool-result':
      return events.emit({ ...event, type: 'run.toolResult' });
  }
}

/** Also for runs that somebody else than the run itself brought to an end. */
export function emitRunEnded(events: Emitter<EngineEvent>, run: AgentRun): void {
  events.emit({ type: 'run.updated', run });
  events.emit({ type: 'thread.changed', threadId: run.threadId });
}
