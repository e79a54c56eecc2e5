// Turns hand-offs into tasks for other agents.
import type { AgentAction, AgentRun, DispatchedAction, Persona } from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import { personaIsActive } from '../personas/assistant.ts';
import { agentNamed, isTime, mayDispatchTo, presentTime } from './collaborators.ts';

const MAX_TITLE_CHARS = 120;

export interface TaskToCreate {
  title: string;
  /** The id of the agent that does it. */
  agent: string;
  prompt: string;
  readOnly?: true;
  /** Folders that were read for it. */
  sources: readonly string[];
  at?: string;
  schedule?: string;
  fireNow: boolean;
}

interface DispatchDependencies {
  readonly personas: readonly Persona[];
  /** The run that proposed the work. */
  readonly parentRun: Pick<AgentRun, 'agentId' | 'sources'>;
  readonly createTask: (task: TaskToCreate) => Promise<{ taskPath: string; threadId?: string | undefined }>;
  readonly now?: () => Date;
}

interface DispatchItem {
  readonly id: string;
  readonly action: AgentAction;
}

/** One row for each item, in their order. What cannot be handed on is rejected with its reason. */
export async function dispatchApprovedActions(
  items: readonly DispatchItem[],
  dependencies: DispatchDependencies,
): Promise<DispatchedAction[]> {
  const { now = () => new Date() } = dependencies;
  const rows: DispatchedAction[] = [];
  for (const item of items) rows.push(await dispatchOne(item, dependencies, now()));
  return rows;
}

export async function dispatchOne(
  { id, action }: DispatchItem,
  dependencies: DispatchDependencies,
  time: Date,
): Promise<DispatchedAction> {
  const row = { id, action, dispatchedAt: time.toISOString() };
  try {
    const { taskPath, threadId } = await dependencies.createTask(taskOf(action, dependencies));
    return { ...row, status: 'dispatched', taskPath, ...(threadId && { threadId }) };
  } catch (error) {
    return { ...row, status: 'rejected', reason: reasonOf(error) };
  }
}

function taskOf(action: AgentAction, { personas, parentRun }: DispatchDependencies): TaskToCreate {
  const target = agentNamed(personas, action.agent);
  if (!target) throw new Error('unknown_agent');
  const dispatcher = personas.find(({ id }) => id === parentRun.agentId);
  if (!dispatcher || !mayDispatchTo(dispatcher, target)) throw new Error('not_a_collaborator');
  if (!personaIsActive(target)) throw new Error('agent_inactive');
  const [at, schedule] = [presentTime(action.at), presentTime(action.schedule)];
  if (at && !isTime(at)) throw new Error('invalid_when');
  return {
    title: action.title.slice(0, MAX_TITLE_CHARS),
    agent: target.id,
    prompt: action.prompt,
    ...(action.readOnly && { readOnly: true }),
    sources: parentRun.sources ?? [],
    ...(at && { at }),
    ...(schedule && { schedule }),
    fireNow: !at && !schedule,
  };
}
