/*
 * Builds what the agents of one workspace share, namely the orchestrator that runs them, the store
 * of their threads and a client that acts as the person, and hands it to the handler tables that
 * are merged into one family. Runs live in the orchestrator while they last and in the store
 * afterwards. At the end the live runs are cancelled and marked as interrupted, within a time
 * limit.
 */
import { ThreadStore } from '@corvelane/agents';
import { localClient } from '@corvelane/agents/orchestrator/engine-client';
import { Orchestrator } from '@corvelane/agents/orchestrator/orchestrator';
import type { AgentRuntime } from '@corvelane/agents/runtime/agent-runtime';
import { runAgentOnDemand } from '@corvelane/agents/runtime/run-on-demand';
import { invokedSkillKeys, skillsForRun } from '@corvelane/agents/skills/for-run';
import { engineHandlers } from '@corvelane/core/handlers/engine-handlers';
import { approveDomain } from '@corvelane/core/workspace/settings';
import type { HandlerFamily, Workspace } from '../workspace.ts';
import { NO_TASKS, type AgentServices } from './agents/agent-services.ts';
import { canvasRepairHandlers } from './agents/canvas-repairs.ts';
import { signedOut } from './agents/cloud-turns.ts';
import { conversationHandlers } from './agents/conversations.ts';
import { decisionHandlers } from './agents/decisions.ts';
import { libraryHandlers } from './agents/library.ts';
import { modelHandlers } from './agents/models.ts';
import { rosterHandlers } from './agents/roster.ts';
import { runHandlers } from './agents/runs.ts';
import { allSkills } from './skills/all-skills.ts';

/** How long runs that are cancelled at the end have to store what they came to. */
const STOPPING_MS = 5_000;

/**
 * May be left out in whole or part: cloud then falls back to signedOut and runAgent to
 * runAgentOnDemand, while dispatch stays undefined.
 */
interface Supplies extends Partial<Pick<AgentServices, 'cloud' | 'dispatch'>> {
  readonly runAgent?: AgentRuntime['runAgent'];
}

/** Agents, their conversations, and what they leave for the person to decide. */
export const agentFamily =
  (supplies: Supplies = {}): HandlerFamily =>
  (workspace, ending) => {
    const services = agentServices(workspace, supplies);
    const { store } = services;
    // Added before any handler exists, so no window can start a run that the ending does not know
    // how to stop.
    ending.add('the agents', () => stopRuns(services), STOPPING_MS);
    // Not awaited, so the windows' answers do not wait for it, and a failure here is logged
    // without costing the family.
    store.reconcileInterruptedRuns().catch((error: unknown) => {
      console.error('runs that were cut off are still shown as running', error);
    });
    // If two tables answer the same method, the later one in this list wins.
    return {
      ...rosterHandlers(services),
      ...libraryHandlers(services),
      ...modelHandlers(services),
      ...conversationHandlers(services),
      ...runHandlers(services),
      ...decisionHandlers(services),
      ...canvasRepairHandlers(services),
    };
  };

function agentServices(
  workspace: Workspace,
  { cloud = signedOut, dispatch, runAgent = runAgentOnDemand }: Supplies,
): AgentServices {
  const { engine, settings, sync, models } = workspace;
  const { user: actor, approvalSecret } = settings;
  const cloudWorkspaceId = (): string | null => sync.status().workspaceId;
  const local = { handlers: engineHandlers(engine), memories: engine.memories };
  const client = localClient(local, () => actor, { cloudWorkspaceId });
  const store = new ThreadStore(engine.root);
  const orchestrator = new Orchestrator({
    runAgent,
    events: engine.events,
    client,
    store,
    registry: () => models.registry,
    approveDomain: (domain) => approveDomain(engine.root, domain),
    // A function and not a list, so the skills are gathered when the orchestrator asks and not
    // once at the start.
    skills: () => allSkills(workspace),
    skillsForRun,
    invokedSkillKeys,
    connectorsFor: async () => null,
    externalAgents: () => null,
    pluginSandbox: null,
    readUrlFetch: null,
    dispatch: dispatch ?? (() => Promise.reject(new Error(NO_TASKS))),
    followUps: null,
    approvalSecret: () => approvalSecret,
    cloudWorkspaceId,
  });
  // Here dispatch may be undefined, which tells the handlers that there are no tasks. The
  // orchestrator was given a function in its place that rejects with NO_TASKS.
  return { engine, client, store, registry: models.registry, orchestrator, cloud, dispatch, actor };
}

/** What the agents have said so far is kept, and nobody is told that the person cancelled them. */
async function stopRuns({ orchestrator, store }: AgentServices): Promise<void> {
  const marked: Promise<void>[] = [];
  // Listens before the first cancel, or a run that ends at once would go unmarked. Runs that
  // finish by themselves meanwhile keep their status: of three live runs with one completing, two
  // are marked.
  orchestrator.onEnded((run) => {
    if (run.status === 'cancelled') marked.push(store.markInterrupted(run));
  });
  const live = orchestrator.activeIds();
  // All are cancelled before any is waited for, so they wind down side by side and share the time
  // limit.
  for (const runId of live) orchestrator.cancel(runId);
  await Promise.all(live.map((runId) => orchestrator.whenRunEnded(runId)));
  // Comes last because the list fills only as runs end.
  await Promise.all(marked);
}
