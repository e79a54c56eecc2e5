import type { AgentAction } from '@corvelane/protocol';

/** The turn that hands work to another agent. */
export interface HandOffOrigin {
  runId: string;
  threadId: string;
  agentId: string;
  spawnDepth: number;
  /** Agent ids up the chain of hand-offs, this agent last. */
  ancestorIds: readonly string[];
  /** Folders read on the way. */
  sources?: readonly string[];
  /** The conversation's own choice of model, which goes along. */
  modelRef?: string;
  /** What the task is to be called, where several devices may hand on the same work and only one of them is to. */
  taskId?: string;
}

/** Another device was quicker. What came of it comes with the conversation. */
export class HandedOnElsewhere extends Error {
  override readonly name = 'HandedOnElsewhere';
  constructor() {
    super('another device has handed this on');
  }
}

/** Creates the work and starts it when it is due now; fails with the sentence that refuses it. */
export type DispatchHandOff = (
  action: AgentAction,
  origin: HandOffOrigin,
) => Promise<{ taskPath: string; threadId?: string }>;

/** How a project's coordinator hands work on. */
export interface ProjectDispatch {
  /** Why no work may start now. */
  guard(): Promise<string | undefined>;
  /** Answers a sentence for the model. */
  sendToThread(threadId: string, message: string, origin: HandOffOrigin): Promise<string>;
}
