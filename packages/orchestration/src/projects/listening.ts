// What wakes a coordinator, beside the person and the reports of its threads: events, and its own alarm clock.
import { busy } from '@corvelane/agents/actions/reports';
import { eventFraming } from '@corvelane/agents/prompt/events';
import { isThreadHeld, withThreadLock } from '@corvelane/agents/threads/lock';
import { followUpDelivered, followUpMessage } from '@corvelane/agents/threads/messages/follow-up-messages';
import { userMessage } from '@corvelane/agents/threads/messages/messages';
import { type FiredEvent, type FollowUp, isUnderFolder, type Project, type ThreadMessage } from '@corvelane/protocol';
import { inBackground } from '../background.ts';
import { unreadIn } from '../scheduler/telling/waking.ts';
import { coordinatorIdOf, nowOf, type ProjectsState } from './state.ts';

const keyOf = (projectId: string): string => `project:${projectId}`;

/** Listens to what the project's record says by now. Where the cloud wakes it, this device does not. */
export async function listen(state: ProjectsState, project: Project): Promise<void> {
  const { scheduler, listening, threads } = state;
  const { id, threadId, on = [], status, cloud } = project;
  // The record may have been edited by hand, and a conversation goes on with the agent that it names.
  const coordinator = coordinatorIdOf(project);
  const meta = await threads.readMeta(threadId);
  if (meta && meta.agentId !== coordinator) await threads.patchMeta(threadId, { agentId: coordinator });
  if (!meta || on.length === 0 || status === 'paused' || cloud) return stopListening(state, id);
  scheduler.eventMatcher.register(keyOf(id), on, { threadId }, (events) => hear(state, id, events));
  listening.add(id);
}

export function stopListening({ scheduler, listening }: ProjectsState, projectId: string): void {
  scheduler.eventMatcher.unregister(keyOf(projectId));
  listening.delete(projectId);
}

/** Follows records that were edited by hand, or came from elsewhere. */
export async function listenToAll(state: ProjectsState): Promise<void> {
  const projects = await state.list.projects();
  for (const project of projects) await listen(state, project);
  for (const id of state.listening) if (!projects.some((project) => project.id === id)) stopListening(state, id);
}

/** Its own threads write into its folder, which is no news. What comes while the coordinator is busy is kept for it. */
async function hear(state: ProjectsState, id: string, events: readonly FiredEvent[]): Promise<void> {
  const project = await state.list.find(id);
  if (!project || project.status === 'paused') return;
  const news = events.filter(({ path }) => path === undefined || !isUnderFolder(project.folder, path));
  if (news.length === 0) return;
  const { threads, scheduler } = state;
  const { threadId } = project;
  // As long as it may not read the last news, more of them would only fill its conversation.
  const unread = unreadIn(await threads.readMessages(threadId), await threads.readRuns(threadId));
  const at = nowOf(state).toISOString();
  const message = userMessage(eventFraming(news, 'project'), { at, projectNote: 'event' });
  if (unread || !(await tell(state, project, message))) scheduler.eventMatcher.requeue(keyOf(id), news);
}

/** The note that a coordinator left itself. Only one who is at work now gets it later. */
export async function deliverFollowUp(
  state: ProjectsState,
  followUp: FollowUp,
): Promise<'delivered' | 'busy' | 'dropped'> {
  const project = await state.list.find(followUp.projectId);
  if (!project) return 'dropped';
  if (followUpDelivered(await state.threads.readMessages(project.threadId), followUp.id)) return 'dropped';
  return (await tell(state, project, followUpMessage(followUp, nowOf(state), true))) ? 'delivered' : 'busy';
}

/** Writes into the coordinator's conversation, whose agent reads it as soon as it may have a turn. */
async function tell(state: ProjectsState, { threadId }: Project, message: ThreadMessage): Promise<boolean> {
  const { threads, engine, scheduler } = state;
  if ((await busy(threads, threadId)) || isThreadHeld(threadId)) return false;
  await withThreadLock(threadId, () => threads.appendMessage(threadId, message));
  engine.events.emit({ type: 'thread.changed', threadId });
  inBackground(scheduler.wake(threadId), 'a project could not be woken');
  return true;
}
