// What keeps a project from spending or going round in circles while nobody looks.
import { reportTurnsSincePerson } from '@corvelane/agents/actions/relayed-messages';
import { lastTickIn } from '@corvelane/agents/tools/projects/ticks';
import { definitionOfDonePath, type Project, type ThreadMessage, type ThreadMeta } from '@corvelane/protocol';
import { isPersonsWord } from '@corvelane/protocol/model/threads/threads';
import { threadsWithoutProgress } from '@corvelane/protocol/model/work/projects';
import {
  type Conversation,
  conversationsByProject,
  conversationsOf,
  costOfRuns,
  isRunning,
  isThread,
  runsIn,
  startedIn,
} from './conversations.ts';
import { nowOf, type ProjectsState } from './state.ts';

export interface Budget {
  /** This month's. */
  readonly spendUsd: number;
  readonly capUsd: number;
  readonly threadsSinceTick: number;
  readonly stuckThreads: number;
}

/** However well a project goes, its coordinator is not woken more often than this without a word from the person. */
export const MOST_WAKES = 40;

export async function budgetOf(
  state: ProjectsState,
  project: Project,
  conversations: readonly Conversation[],
): Promise<Budget> {
  const { monthlyCapUsd: capUsd, stuckThreads } = project;
  const since = await lastProgress(state, project, conversations);
  const ended = runsIn(conversations.filter(isThread)).filter(
    ({ status, endedAt = '' }) => status !== 'running' && endedAt > since,
  );
  return { spendUsd: spendOf(state, conversations), capUsd, threadsSinceTick: ended.length, stuckThreads };
}

const spendOf = (state: ProjectsState, conversations: readonly Conversation[]): number =>
  costOfRuns(startedIn(runsIn(conversations), nowOf(state))).costUsd;

export const isSpent = (state: ProjectsState, project: Project, conversations: readonly Conversation[]): boolean =>
  spendOf(state, conversations) >= project.monthlyCapUsd;

/** When something was last ticked, or the person said what is to be done. */
async function lastProgress(
  { threads, client }: ProjectsState,
  { threadId, folder }: Project,
  conversations: readonly Conversation[],
): Promise<string> {
  const ticking = conversations.filter((conversation) => !isThread(conversation));
  const { checkpoints } = await client['checkpoint.list']({ path: definitionOfDonePath(folder) });
  const edits = checkpoints.filter(({ actor }) => actor.kind === 'user').map(({ endedAt }) => endedAt);
  const told = await Promise.all([
    threads.fromTranscript(threadId, lastWordIn),
    ...ticking.map(({ meta }) => threads.fromTranscript(meta.id, lastTickIn)),
  ]);
  return [...told, ...edits].reduce((latest, time) => (time > latest ? time : latest), '');
}

const lastWordIn = (messages: readonly ThreadMessage[]): string => messages.findLast(isPersonsWord)?.metadata?.at ?? '';

/** Why no new thread may start, told to an agent or to the person. */
export function guardSentence(
  { spendUsd, capUsd, threadsSinceTick, stuckThreads }: Budget,
  reader: 'agent' | 'person',
): string | undefined {
  const isPerson = reader === 'person';
  if (spendUsd >= capUsd) {
    const spent = `This project has spent $${spendUsd.toFixed(2)} of its $${capUsd} cap this month`;
    const raised = isPerson ? 'you raise' : 'the person raises';
    return `${spent}, so no thread can start until ${raised} the cap in Project settings.`;
  }
  if (threadsSinceTick < stuckThreads) return undefined;
  const told = isPerson ? 'you say' : 'the person says';
  return `${threadsWithoutProgress(threadsSinceTick)}, so no new thread starts until ${told} what to try next.`;
}

const tooOftenWoken = async ({ threads }: ProjectsState, { threadId }: Project): Promise<boolean> =>
  (await threads.fromTranscript(threadId, reportTurnsSincePerson)) > MOST_WAKES;

/** Tells the person why a project that is not done does not go on by itself, once nothing of it runs any more. */
export async function heldUpBy(
  state: ProjectsState,
  project: Project,
  conversations: readonly Conversation[],
): Promise<string | undefined> {
  if (conversations.some(isRunning)) return undefined;
  const guard = guardSentence(await budgetOf(state, project, conversations), 'person');
  if (guard || !(await tooOftenWoken(state, project))) return guard;
  return `The coordinator was woken ${MOST_WAKES} times without a word from you, so it waits until you write to it.`;
}

const takesNoWork = (state: ProjectsState, project: Project, conversations: readonly Conversation[]): boolean =>
  project.status === 'paused' || isSpent(state, project, conversations);

/**
 * The projects for which nothing new begins: those that are paused, that have spent their cap, or that are in the trash
 * while their tasks are not.
 */
export async function resting(state: ProjectsState): Promise<ReadonlySet<string>> {
  const ofTasks = new Set((await state.tasks()).flatMap(({ projectId }) => projectId ?? []));
  if (ofTasks.size === 0) return ofTasks;
  const conversations = await conversationsByProject(state.threads);
  for (const project of await state.list.projects()) {
    if (!takesNoWork(state, project, conversations.get(project.id) ?? [])) ofTasks.delete(project.id);
  }
  return ofTasks;
}

/** Whether a conversation may have a turn that the person did not ask for. */
export async function mayGoOn(state: ProjectsState, { id, projectId }: ThreadMeta): Promise<boolean> {
  const project = await state.list.find(projectId);
  if (!project || takesNoWork(state, project, await conversationsOf(state.threads, project.id))) return false;
  return id !== project.threadId || !(await tooOftenWoken(state, project));
}
