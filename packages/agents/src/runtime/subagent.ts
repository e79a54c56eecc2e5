import { stoppedReason } from '@corvelane/protocol/model/threads/runs';
import type { AgentRuntime } from './agent-runtime.ts';
import type { AgentTurnParams, SpawnSubagent } from './turn/turn-params.ts';

/** What a throwaway copy of an agent has of the turn that starts it, as it is at that moment. */
interface Inherited {
  params(): AgentTurnParams;
  /** Folders that the copy read. */
  addSources(folders: readonly string[]): void;
}

/** Starts a sub-agent in a hidden conversation of its own and answers what it came to, for the model to read. */
export const subagentSpawner =
  ({ runAgent }: AgentRuntime, inherited: Inherited): SpawnSubagent =>
  async ({ title, prompt }) => {
    const params = inherited.params();
    const { run, responseText } = await runAgent({
      ...params,
      title,
      prompt,
      threadId: crypto.randomUUID(),
      trigger: 'subagent',
      hidden: true,
      subagent: true,
    });
    if (params.signal?.aborted || run.status === 'cancelled') throw new Error('The subagent was stopped.');
    inherited.addSources(run.sources ?? []);
    const body = responseText.trim() ? responseText : 'The subagent returned no text.';
    if (run.status === 'failed') {
      return `The subagent failed${run.errorMessage ? `: ${run.errorMessage}` : '.'}\n\n${body}`;
    }
    if (run.status !== 'stopped') return body;
    return `The subagent ${stoppedReason(run.errorKind)}, so this answer is unfinished.\n\n${body}`;
  };
