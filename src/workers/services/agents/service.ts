import { ThreadStore } from '@corvelane/agents';
import { Orchestrator } from '@corvelane/agents/orchestrator/orchestrator';
import type { AgentRuntime } from '@corvelane/agents/runtime/agent-runtime';
import { runAgentOnDemand } from '@corvelane/agents/runtime/run-on-demand';
import { invokedSkillKeys, skillsForRun } from '@corvelane/agents/skills/for-run';
import { approveDomain } from '@corvelane/core/workspace/settings';
import type { Service, Workspace } from '../../workspace/workspace.ts';
import { allSkills } from '../skills/all-skills.ts';
import { canvasRepairHandlers } from './canvas-repairs.ts';
import { conversationHandlers } from './conversations.ts';
import { decisionHandlers } from './decisions.ts';
import { libraryHandlers } from './library.ts';
import { rosterHandlers } from './roster.ts';
import { runHandlers } from './runs.ts';

/** How long runs that are cancelled at the end have to store what they came to. Agent programs may be slow to stop. */
const STOPPING_MS = 8_000;

export const threads: Service<ThreadStore> = {
  start: ({ engine, threadSync }) => new ThreadStore(engine.root, threadSync),
};

/** Agents, their conversations, and what they leave for the person to decide. */
export const orchestratorBy = (runAgent: AgentRuntime['runAgent']): Service<Orchestrator> => ({
  start(workspace, ending) {
    const created = createOrchestrator(workspace, runAgent);
    ending.add('the agents', () => stopRuns(created), STOPPING_MS);
    return created;
  },
  handlers: (workspace) => ({
    ...rosterHandlers(workspace),
    ...libraryHandlers(workspace),
    ...conversationHandlers(workspace),
    ...runHandlers(workspace),
    ...decisionHandlers(workspace),
    ...canvasRepairHandlers(workspace),
  }),
});

export const orchestrator = orchestratorBy(runAgentOnDemand);

function createOrchestrator(workspace: Workspace, runAgent: AgentRuntime['runAgent']): Orchestrator {
  const { engine, client, threads: store, models, plugins, programs, connectors, cloud, threadSync, start } = workspace;
  return new Orchestrator({
    runAgent,
    events: engine.events,
    client,
    store,
    registry: () => models.registry,
    approveDomain: (domain) => approveDomain(engine.root, domain),
    skills: () => allSkills(workspace),
    skillsForRun,
    invokedSkillKeys,
    connectorsFor: (persona) => connectors.forPersona(persona),
    externalAgents: () => programs.host,
    pluginSandbox: plugins.sandbox,
    readUrlFetch: null,
    // Tasks are built on the orchestrator, so they come later.
    dispatch: (action, origin) => workspace.tasks.dispatch(action, origin),
    get followUps() {
      return workspace.tasks.followUps;
    },
    isReadOnlyTask: (taskId) => workspace.tasks.scheduler.isReadOnly(taskId),
    approvalSecret: () => start.approvalSecret,
    cloudWorkspaceId: () => cloud.binding()?.workspaceId ?? null,
    bringUpToDate: threadSync.bringUpToDate,
  });
}

/** What the agents have said so far is kept, and nobody is told that the person cancelled them. */
async function stopRuns({ store, onEnded, activeIds, cancel, whenRunEnded }: Orchestrator): Promise<void> {
  const marked: Promise<unknown>[] = [];
  onEnded((run) => {
    if (run.status === 'cancelled') marked.push(store.markInterrupted(run));
  });
  const live = activeIds();
  for (const runId of live) cancel(runId);
  await Promise.all(live.map((runId) => whenRunEnded(runId)));
  await Promise.all(marked);
}
