import type { TurnProject } from '@corvelane/agents';
import type { Orchestrator } from '@corvelane/agents/orchestrator/orchestrator';
import type { Persona, ThreadMeta } from '@corvelane/protocol';
import { inBackground } from './background.ts';
import type { Causes } from './causes.ts';

/** A turn that a project starts by itself: of its coordinator, a review, or a message to one of its threads. */
export interface ProjectRunRequest {
  readonly persona: Persona;
  readonly personas: readonly Persona[];
  readonly title: string;
  /** Absent: a new conversation. */
  readonly threadId?: string | undefined;
  readonly prompt?: string | undefined;
  readonly project: TurnProject;
  readonly continueFromTranscript?: boolean | undefined;
  readonly hidden?: boolean | undefined;
  readonly lineage?: Partial<Pick<ThreadMeta, 'parentRunId' | 'parentThreadId' | 'spawnDepth' | 'ancestorIds'>>;
  /** The run that it comes of, so that events do not lead in circles. */
  readonly ledBy?: string | undefined;
}

export interface StartedProjectRun {
  readonly runId: string;
  readonly threadId: string;
}

export async function startProjectRun(
  orchestrator: Orchestrator,
  causes: Causes,
  request: ProjectRunRequest,
): Promise<StartedProjectRun> {
  const { threadId = crypto.randomUUID(), prompt = '', ...asked } = request;
  const { continueFromTranscript, hidden, lineage, ledBy, ...turn } = asked;
  if (ledBy !== undefined) causes.noteThread(threadId, causes.ofRun(ledBy));
  const { runId, finished } = await orchestrator.start({
    ...turn,
    prompt,
    threadId,
    trigger: 'project',
    ...(continueFromTranscript && { continueFromTranscript }),
    ...(hidden && { hidden }),
    ...lineage,
    // Who judges work may not change it on the way.
    ...(turn.project.role === 'review' && { connectorMode: 'read' as const }),
  });
  inBackground(finished, `a turn for the project ${turn.project.id} broke off`);
  return { runId, threadId };
}
