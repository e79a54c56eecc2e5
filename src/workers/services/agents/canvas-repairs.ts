import { withThreadLock } from '@corvelane/agents';
import {
  canvasRenderFailureMessage,
  canvasRenderFailureSent,
  canvasRepairAttempts,
  MAX_CANVAS_REPAIR_ATTEMPTS,
} from '@corvelane/agents/actions/relayed-messages';
import { busy } from '@corvelane/agents/actions/reports';
import { isCanvasPath, type Checkpoint, type EngineHandlers } from '@corvelane/protocol';
import type { Workspace } from '../../workspace/workspace.ts';

type Proposal = Checkpoint & { threadId: string };

/** Only a window can tell that a proposed canvas does not draw. The agent that proposed it then tries again. */
export function canvasRepairHandlers(workspace: Workspace) {
  const { engine, threads, orchestrator } = workspace;
  /** Errors by checkpoint, kept while the conversation is busy. */
  const held = new Map<string, string>();

  const proposalOf = (id: string): Proposal | null => {
    const checkpoint = engine.checkpoints.get(id);
    if (checkpoint?.status !== 'pending' || checkpoint.intent !== 'write' || checkpoint.actor.kind !== 'agent')
      return null;
    const { threadId, pagePath } = checkpoint;
    return threadId !== undefined && isCanvasPath(pagePath) ? { ...checkpoint, threadId } : null;
  };

  /** Answers whether the proposal is left to the person. */
  async function report(id: string, error: string): Promise<boolean> {
    const proposal = proposalOf(id);
    if (!proposal) return false;
    const { threadId, pagePath: path } = proposal;
    // Whoever looks at a folder from elsewhere has not asked its agents for anything.
    if (workspace.tasks.brought.has(threadId)) return true;
    if (canvasRenderFailureSent(await threads.readMessages(threadId), id)) return true;
    if (await busy(threads, threadId)) {
      held.set(id, error);
      return false;
    }
    const notice = canvasRenderFailureMessage({ checkpointId: id, path, error }, new Date().toISOString());
    await withThreadLock(threadId, () => threads.appendMessage(threadId, notice));
    engine.events.emit({ type: 'thread.changed', threadId });
    if (canvasRepairAttempts(await threads.readMessages(threadId)) > MAX_CANVAS_REPAIR_ATTEMPTS) return true;
    // The person may have decided in the meantime.
    if (!proposalOf(id)) return false;
    engine.checkpoints.setStatus(id, 'withdrawn');
    repair(threadId).catch((failure: unknown) => console.warn('a canvas could not be repaired', failure));
    return false;
  }

  async function repair(threadId: string): Promise<void> {
    const { finished } = await orchestrator.continueThread(threadId);
    await finished;
  }

  orchestrator.onEnded(({ threadId }) => {
    for (const [id, error] of held) {
      if ((proposalOf(id)?.threadId ?? threadId) !== threadId) continue;
      held.delete(id);
      report(id, error).catch((failure: unknown) => console.warn('an agent was not told of its canvas', failure));
    }
  });

  return {
    'checkpoint.renderFailed': async ({ id, error }) => ({ exhausted: await report(id, error) }),
  } satisfies Partial<EngineHandlers>;
}
