import { AgentRun, RunErrorKind } from '../../model/threads/runs.ts';
import { z } from '../../util/schema.ts';
import { event } from './event.ts';

const run = { runId: z.string(), threadId: z.string() };
const agentRun = { ...run, agentId: z.string() };
const call = { ...run, callId: z.string() };

/** What a cloud run sends back while it works; a local run's events are the same. */
const runStreamEvents = [
  event('run.updated', { run: AgentRun }),
  event('run.text', { ...agentRun, text: z.string() }),
  /** Sent when a tool call begins, without arguments, and again when they are complete. */
  event('run.tool', { ...agentRun, callId: z.string(), name: z.string(), args: z.string() }),
  /** One of the two texts is empty. */
  event('run.toolResult', { ...call, output: z.string(), errorText: z.string() }),
  event('run.reasoning', { ...agentRun, text: z.string() }),
  event('run.toolProgress', { ...call, inputChars: z.int().min(0).optional(), title: z.string().optional() }),
  event('run.waiting', { ...run, reason: RunErrorKind }),
] as const;

export const RunStreamEvent = z.discriminatedUnion('type', runStreamEvents);
export type RunStreamEvent = z.infer<typeof RunStreamEvent>;

export const runEvents = [
  ...runStreamEvents,
  /** The stream of a cloud run broke off before the run's end was known. */
  event('run.lost', run),
  /** A conversation changed other than by a run's stream. */
  event('thread.changed', { threadId: z.string() }),
] as const;
