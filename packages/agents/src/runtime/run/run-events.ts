// What a turn tells while it runs.
import type { AgentRun, RunErrorKind } from '@corvelane/protocol';

interface OfRun {
  runId: string;
  threadId: string;
}

interface OfCall extends OfRun {
  callId: string;
}

export type AgentRunEvent =
  | { type: 'started'; run: AgentRun }
  | ({ type: 'text' | 'reasoning'; text: string } & OfRun)
  /** Sent when a call begins, without arguments, and again when they are complete. */
  | ({ type: 'tool'; name: string; args: string } & OfCall)
  | ({ type: 'tool-progress'; inputChars?: number; title?: string } & OfCall)
  | ({ type: 'tool-result'; output: string; errorText: string } & OfCall)
  /** The attempt stopped to wait a failure out; the run goes on later. */
  | { type: 'deferred'; run: AgentRun; reason: RunErrorKind }
  | { type: 'done'; run: AgentRun };
