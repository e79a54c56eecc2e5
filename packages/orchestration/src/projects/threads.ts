/*
 * Dispatches a task into a project's own conversation in the coordinator's name, once the guard
 * has nothing to say against it. takeUpWork and tellOf come after the dispatch, so neither runs
 * for work that could not be handed out.
 */
import { takeUpWork } from './lifecycle.ts';
import { type ProjectsState, coordinatorOf, projectOf, tellOf } from './state.ts';
import { guardOf } from './turns.ts';

/** The person hands out work as the coordinator would, and the coordinator hears what comes of it. */
export async function startThread(
  state: ProjectsState,
  id: string,
  { title, prompt, agent }: { title: string; prompt: string; agent?: string | undefined },
): Promise<string | undefined> {
  const { orchestrator, threads } = state;
  const project = await projectOf(state, id);
  // A sentence from the guard becomes the message of the error, before anything is dispatched.
  const refusal = await guardOf(state, project, 'person');
  if (refusal) throw new Error(refusal);
  const { threadId } = project;
  const coordinator = coordinatorOf(project, await orchestrator.personas());
  // A conversation without meta counts as depth 0 with no ancestors.
  const { spawnDepth = 0, ancestorIds = [], runModelRef } = (await threads.readMeta(threadId)) ?? {};
  const started = await orchestrator.dispatch(
    { type: 'CREATE_TASK', agent: agent ?? coordinator.id, title, prompt },
    {
      runId: '',
      threadId,
      agentId: coordinator.id,
      spawnDepth,
      ancestorIds,
      ...(runModelRef && { modelRef: runModelRef }),
    },
  );
  await takeUpWork(state, id);
  tellOf(state, id);
  return started.threadId;
}
