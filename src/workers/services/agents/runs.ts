/*
 * Starts, continues and stops agent turns, and reports on stored runs and spending. A turn goes to
 * cloudTurns when the conversation's meta says so, otherwise to the orchestrator, and both ways
 * are awaited to the end before answering. A new conversation has no meta yet and so starts here.
 */
import { summariseSpend } from '@corvelane/agents/spend/summary';
import { RpcError, RUN_NOT_FOUND, type EngineHandlers } from '@corvelane/protocol';
import { threadVisibleToPerson } from '@corvelane/protocol/model/threads/threads';
import type { Workspace } from '../../workspace/workspace.ts';
import { personaById } from './find-persona.ts';

const notFound = (id: string): RpcError => new RpcError(`run not found: ${id}`, RUN_NOT_FOUND);

/** Turns that the person starts, and what came of those before. Starting one answers when it has ended. */
export function runHandlers(workspace: Workspace) {
  const { engine, threads, orchestrator, cloudTurns } = workspace;
  return {
    'agent.run': async ({ agentId, threadId, prompt, openPath, ...options }) => {
      const personas = await orchestrator.personas();
      // Throws for an unknown agent before attachments are stored or a turn begins.
      const persona = await personaById(workspace, agentId);
      const meta = threadId === undefined ? null : await threads.readMeta(threadId);
      if (meta?.projectId !== undefined && meta.projectRole === 'coordinator') {
        // Done before the choice between cloud and device, so the project has the files whichever
        // runs the turn.
        await workspace.projects.attach(meta.projectId, options.attachments ?? []);
      }
      if (threadId !== undefined && meta?.runsOn === 'cloud') {
        // openPath is not among the options sent, as it was taken out of them above.
        const { run, responseText } = await cloudTurns.send({ persona, threadId, prompt, ...options });
        return { run, responseText };
      }
      const { finished } = await orchestrator.start({ persona, personas, threadId, prompt, openPath, ...options });
      const { run, responseText } = await finished;
      return { run, responseText };
    },
    'thread.continue': async ({ id, continues }) => {
      const meta = await threads.readMeta(id);
      // The cloud path needs the run to continue. Without it the orchestrator takes the request,
      // even for a cloud conversation.
      if (meta?.runsOn === 'cloud' && continues !== undefined) {
        const persona = await personaById(workspace, meta.agentId);
        return { run: (await cloudTurns.continue({ persona, threadId: id }, continues)).run };
      }
      const { finished } = await orchestrator.continueThread(id, { continues });
      return { run: (await finished).run };
    },
    'run.list': async ({ agentId, limit }) => {
      // Hidden conversations are collected rather than visible ones, so a run whose conversation
      // is not listed still appears. The limit is applied after they are removed.
      const hidden = (await threads.listThreads(agentId)).filter((meta) => !threadVisibleToPerson(meta));
      const hiddenIds = new Set(hidden.map(({ id }) => id));
      const runs = await threads.listRuns(agentId);
      return { runs: runs.filter(({ threadId }) => !hiddenIds.has(threadId)).slice(0, limit) };
    },
    'run.get': async ({ id }) => {
      // A stored run comes with its conversation's id, through which the messages are read: the
      // answer holds the whole conversation, not just this run's part.
      const found = await threads.readRun(id);
      if (!found) throw notFound(id);
      return { run: found.run, messages: await threads.readMessages(found.threadId) };
    },
    'run.cancel': async ({ id }) => ({ cancelled: orchestrator.cancel(id) || (await cloudTurns.stop(id)) }),
    'run.dismiss': async ({ id }) => {
      // No run back means that the id is unknown. Otherwise the returned run is sent out, so
      // windows need not read it again.
      const run = await threads.dismissRun(id, new Date().toISOString());
      if (!run) throw notFound(id);
      engine.events.emit({ type: 'run.updated', run });
      return {};
    },
    'spend.summary': async ({ window }) =>
      summariseSpend(await threads.listRuns(), window, await orchestrator.personas(), new Date()),
  } satisfies Partial<EngineHandlers>;
}
