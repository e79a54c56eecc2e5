// What a turn for a project starts with.
import type { TurnProject } from '@corvelane/agents';
import { unlessUnreadable } from '@corvelane/agents';
import type { ProjectDispatch } from '@corvelane/agents/actions/hand-off';
import { textOf } from '@corvelane/agents/threads/messages/messages';
import { toDoneItems } from '@corvelane/agents/tools/projects/checklist';
import {
  isUnderFolder,
  type Persona,
  type Project,
  projectNotesDir,
  type ProjectRole,
  type Task,
  type ThreadMessage,
  type ThreadMeta,
} from '@corvelane/protocol';
import { isPersonsWord } from '@corvelane/protocol/model/threads/threads';
import { type Conversation, conversationsOf, isRunning, isThread } from './conversations.ts';
import { takeUpWork } from './lifecycle.ts';
import { budgetOf, guardSentence } from './limits.ts';
import { standingContext } from './standing-context.ts';
import { coordinatorOf, type ProjectsState } from './state.ts';
import { threadsOf } from './summaries.ts';

/**
 * What differs between callers: a conversation brings its stored role and perhaps a review target,
 * a task always comes as 'thread' without one.
 */
interface Part {
  readonly role: ProjectRole;
  readonly personas: readonly Persona[];
  readonly reviewOf?: TurnProject['reviewOf'];
}

/**
 * The conversations are read once and serve the threads, the budget and saidSince alike, so the
 * parts of one context agree with each other.
 */
export async function projectOfTurn(
  state: ProjectsState,
  project: Project,
  { role, personas, reviewOf }: Part,
): Promise<TurnProject> {
  const { store, threads } = state;
  const { id, folder } = project;
  const coordinator = coordinatorOf(project, personas);
  const [checklist, inventory, conversations] = await Promise.all([
    store.readChecklist(folder),
    store.inventory(folder),
    conversationsOf(threads, id),
  ]);
  // A review gets an empty list of threads, and saidSince is there only for a thread; for the
  // other roles the key is absent, not empty.
  const context = standingContext({
    role,
    project,
    items: toDoneItems(checklist),
    inventory,
    notes: inventory.filter(({ path }) => isUnderFolder(projectNotesDir(folder), path)),
    threads: role === 'review' ? [] : await threadsOf(state, project, personas, conversations),
    budget: await budgetOf(state, project, conversations),
    ...(role === 'thread' && { saidSince: await saidSince(state, project, conversations) }),
  });
  // Only a coordinator's turn carries `dispatch`; a thread or a review has no way to hand work on
  // through this object.
  return {
    id,
    folder,
    role,
    trusted: coordinator.trusted,
    context,
    ...(role === 'coordinator' && { dispatch: handingOn(state, project, personas) }),
    ...(reviewOf && { reviewOf }),
  };
}

/** Null for a conversation of none, and for one whose project is paused: an agent then answers as it does elsewhere. */
export async function projectOfConversation(
  state: ProjectsState,
  { projectId, projectRole: role = 'thread', reviewOf: threadId, reviewOfRun: runId }: ThreadMeta,
  personas: readonly Persona[],
): Promise<TurnProject | null> {
  if (projectId === undefined) return null;
  const project = await state.list.find(projectId);
  // A conversation whose project is gone is an error, while a task in the same position gets null
  // from projectOfTask.
  if (!project) throw new Error(`The project of this conversation no longer exists: ${projectId}`);
  if (project.status === 'paused') return null;
  // Both ids are needed: a thread id without a run id gives no review target.
  const reviewOf = threadId !== undefined && runId !== undefined ? { threadId, runId } : undefined;
  return projectOfTurn(state, project, { role, personas, reviewOf });
}

/**
 * Null for a project that is gone or paused, and then takeUpWork is not called either.
 */
export async function projectOfTask(
  state: ProjectsState,
  { projectId }: Pick<Task, 'projectId'>,
  personas: readonly Persona[],
): Promise<TurnProject | null> {
  const project = await state.list.find(projectId);
  if (!project || project.status === 'paused') return null;
  await takeUpWork(state, project.id);
  return projectOfTurn(state, project, { role: 'thread', personas });
}

/** What the person said to the coordinator since the last thread started, and no thread has heard. */
async function saidSince(
  { threads }: ProjectsState,
  { threadId }: Project,
  conversations: readonly Conversation[],
): Promise<string[]> {
  const starts = conversations.filter(isThread).map(({ meta }) => meta.createdAt);
  // Times are compared as text, which orders them as long as they share one format. Threads
  // created at 08:10 and 09:00 give 09:00; with no thread yet, '' sorts before every time and all
  // that the person said counts.
  const since = starts.reduce((latest, start) => (start > latest ? start : latest), '');
  // A message without a time becomes '', which is never later than `since`, so it is left out even
  // when no thread has started.
  const said = (messages: readonly ThreadMessage[]): string[] =>
    messages
      .filter((message) => isPersonsWord(message) && (message.metadata?.at ?? '') > since)
      .map((message) => textOf(message).trim())
      .filter(Boolean);
  // A conversation that cannot be read counts as one in which nothing was said.
  return said((await unlessUnreadable(threads.readMessages(threadId))) ?? []);
}

/** Why no new thread may start now. */
export async function guardOf(
  state: ProjectsState,
  project: Project,
  reader: 'agent' | 'person',
): Promise<string | undefined> {
  // Answered first, so a paused project costs no reading of its conversations.
  if (project.status === 'paused') return 'This project is paused.';
  return guardSentence(await budgetOf(state, project, await conversationsOf(state.threads, project.id)), reader);
}

/**
 * These functions are called later, during the turn, when `project` may be out of date. That is
 * why both look the project up again by its id.
 */
function handingOn(state: ProjectsState, project: Project, personas: readonly Persona[]): ProjectDispatch {
  const { threads, list, scheduler } = state;
  const { id, threadId: home } = project;
  return {
    async guard() {
      const current = await list.find(id);
      return current ? guardOf(state, current, 'agent') : 'This project no longer exists.';
    },
    // Refusals come back as sentences for the agent to read, not as exceptions.
    async sendToThread(threadId, prompt, { runId: ledBy }) {
      const meta = await unlessUnreadable(threads.readMeta(threadId));
      if (!meta || meta.projectId !== id || !isThread({ meta })) {
        return `${threadId} is not a thread of this project. The threads and their ids are listed above.`;
      }
      // A thread that names no parent reports to the project's own conversation.
      const { title, agentId, parentThreadId = home, parentRunId, spawnDepth, ancestorIds, reportHome } = meta;
      // Checked before anything is written, so a refused message leaves the thread's meta as it
      // was.
      if (isRunning({ runs: await threads.readRuns(threadId) })) {
        return `"${title}" is still working. Wait for its report, then send what is next.`;
      }
      // The agent of the thread may be gone from the personas; the coordinator then takes the
      // turn.
      const current = (await list.find(id)) ?? project;
      const persona = personas.find((one) => one.id === agentId) ?? coordinatorOf(current, personas);
      // A thread set to 'failures', or without a parent, is changed to report 'always', as the
      // answer below promises a report. This is written before the run starts, so that even a run
      // that ends quickly finds it.
      if (meta.parentThreadId === undefined || reportHome === 'failures') {
        await threads.patchMeta(threadId, { parentThreadId, reportHome: 'always' });
      }
      await takeUpWork(state, id);
      await scheduler.startProjectRun({
        persona,
        personas,
        threadId,
        title,
        prompt,
        project: await projectOfTurn(state, current, { role: 'thread', personas }),
        lineage: { parentThreadId, parentRunId, spawnDepth, ancestorIds },
        ledBy,
      });
      return `Sent to "${title}". It reports back when its turn ends.`;
    },
  };
}
