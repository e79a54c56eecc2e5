// When an agent hands work to another, the work becomes a task, whose page says where it came from and reports to.
import type { ThreadStore } from '@corvelane/agents';
import { taskOf, type TaskToCreate } from '@corvelane/agents/actions/dispatch';
import { type DispatchHandOff, HandedOnElsewhere, type HandOffOrigin } from '@corvelane/agents/actions/hand-off';
import type { Persona, ThreadMeta } from '@corvelane/protocol';
import type { MadeTask, NewTask } from './new-task-pages.ts';

interface HandOffHost {
  readonly store: ThreadStore;
  personas(): Promise<readonly Persona[]>;
  now(): number;
  /** Writes the page and switches its task on. */
  writeTask(task: NewTask): Promise<MadeTask>;
  /** Whether it is for this device to make the task that several may have been asked for. */
  mayMake(taskId: string): Promise<boolean>;
  /** Starts work that is due now, and answers the conversation in which it began. */
  begin(task: MadeTask, origin: HandOffOrigin): Promise<string | undefined>;
  /** What a conversation in the cloud hands on is done there as well. */
  beginInCloud(task: MadeTask, fireNow: boolean): Promise<void>;
}

export const handOffsTo =
  (host: HandOffHost): DispatchHandOff =>
  async (action, origin) => {
    const from = origin.threadId ? await host.store.readMeta(origin.threadId) : null;
    const task = taskOf(action, await host.personas(), origin.agentId);
    if (origin.taskId !== undefined && !(await host.mayMake(origin.taskId))) throw new HandedOnElsewhere();
    const { taskPath, threadId } = await createTask(host, task, origin, from);
    return { taskPath, ...(threadId && { threadId }) };
  };

async function createTask(
  host: HandOffHost,
  { title, agent, prompt, readOnly, at, schedule }: TaskToCreate,
  origin: HandOffOrigin,
  from: ThreadMeta | null,
): Promise<{ taskPath: string; threadId?: string | undefined }> {
  // The moment may have gone by while the agent wrote, or before the person approved. The work is no less wanted.
  const later = at !== undefined && Date.parse(at) > host.now() ? at : undefined;
  const made = await host.writeTask({
    id: origin.taskId,
    name: title,
    prompt,
    agent,
    at: later,
    schedule,
    readOnly,
    sources: [...(origin.sources ?? [])],
    reportTo: origin.threadId,
    reportRun: origin.runId,
    reportDepth: origin.spawnDepth,
    reportAncestors: [...origin.ancestorIds],
    reportModel: origin.modelRef,
    // What a project's coordinator hands on becomes a thread of the project.
    projectId: from?.projectRole === 'coordinator' ? from.projectId : undefined,
  });
  const fireNow = later === undefined && schedule === undefined;
  if (from?.runsOn === 'cloud') {
    await host.beginInCloud(made, fireNow);
    return { taskPath: made.path };
  }
  return { taskPath: made.path, threadId: fireNow ? await host.begin(made, origin) : undefined };
}
