// Projects as windows see them. Every answer is made afresh from pages, conversations and what waits for the person.
import { unlessUnreadable } from '@corvelane/agents';
import { actionsIn } from '@corvelane/agents/actions/derive';
import { finalTextOf } from '@corvelane/agents/actions/reports';
import { toDoneItems } from '@corvelane/agents/tools/projects/checklist';
import type { ProjectFileEntry } from '@corvelane/agents/tools/projects/store';
import {
  type DoneItem,
  documentBasename,
  isUnderFolder,
  type Persona,
  type Project,
  projectAttachmentsDir,
  projectNotesDir,
  type ProjectDetail,
  type ProjectFile,
  type ProjectListItem,
  type ProjectState,
  type ProjectSummary,
  type ProjectThread,
  type Task,
  type ThreadMessage,
} from '@corvelane/protocol';
import { CHECKPOINT_LIST_IDS } from '@corvelane/protocol/ipc/shared-fields';
import { threadStateOf } from '@corvelane/protocol/model/work/projects';
import { isRecurringTask } from '@corvelane/protocol/model/work/tasks';
import {
  type Conversation,
  conversationsByProject,
  conversationsOf,
  costOfRuns,
  isThread,
  runsIn,
  startedIn,
} from './conversations.ts';
import { heldUpBy } from './limits.ts';
import { reviewOfRun } from './review-records.ts';
import { coordinatorIdOf, nowOf, projectOf, type ProjectsState } from './state.ts';

/** Projects by their last activity, then the pages that cannot be read. */
export async function listProjects(state: ProjectsState): Promise<ProjectListItem[]> {
  // Personas and conversations are read once and shared by all the summaries, while the checklist
  // is read for each project.
  const entries = await state.list.all();
  const personas = await state.orchestrator.personas();
  const conversations = await conversationsByProject(state.threads);
  const summaries = await Promise.all(
    entries.map(async (entry) => {
      // An empty array disappears in `flat()` below; the broken entry itself is appended after the
      // sorted projects.
      if (entry.kind === 'broken') return [];
      const { project } = entry;
      // A rejection here is not caught, so it fails the whole listing and not just this project.
      const items = toDoneItems(await state.store.readChecklist(project.folder));
      return [(await summarise(state, project, items, personas, conversations.get(project.id) ?? [])).summary];
    }),
  );
  return [
    ...summaries.flat().toSorted((a, b) => (a.lastActivityAt < b.lastActivityAt ? 1 : -1)),
    ...entries.filter((entry) => entry.kind === 'broken'),
  ];
}

/**
 * An unknown id throws in `projectOf` before anything else is read. The summary comes from the
 * same `summarise` as in the list, so both views count by the same rules.
 */
export async function describeProject(state: ProjectsState, id: string): Promise<ProjectDetail> {
  const project = await projectOf(state, id);
  const items = toDoneItems(await state.store.readChecklist(project.folder));
  const [personas, conversations, inventory, tasks] = await Promise.all([
    state.orchestrator.personas(),
    conversationsOf(state.threads, id),
    state.store.inventory(project.folder),
    state.tasks(),
  ]);
  const { summary, threads } = await summarise(state, project, items, personas, conversations);
  // The persona may be gone. Then `coordinatorTrusted` below is false, and the summary shows the
  // id in place of a name.
  const coordinator = personas.find((persona) => persona.id === summary.coordinatorId);
  return {
    project,
    summary,
    items,
    threads,
    files: inventory.map((file) => fileOf(project.folder, file)),
    routines: tasks.filter((task) => task.projectId === id && isRecurringTask(task)).map(routineOf),
    coordinatorTrusted: coordinator?.trusted === true,
  };
}

function fileOf(folder: string, { path, modifiedAt }: ProjectFileEntry): ProjectFile {
  const isIn = (place: string): boolean => isUnderFolder(place, path);
  // The notes folder is tried first, then the attachments; whatever lies in neither is a plain
  // file.
  const group = isIn(projectNotesDir(folder)) ? 'notes' : isIn(projectAttachmentsDir(folder)) ? 'attachments' : 'files';
  return { path, name: documentBasename(path), group, ...(modifiedAt !== undefined && { modifiedAt }) };
}

const routineOf = ({ id: taskId, name, path, schedule }: Task) => ({
  taskId,
  name,
  path,
  ...(schedule !== undefined && { schedule }),
});

/**
 * Hands back the threads along with the summary, because it needs them for the counts and
 * `describeProject` shows them without building them again.
 */
async function summarise(
  state: ProjectsState,
  project: Project,
  items: readonly DoneItem[],
  personas: readonly Persona[],
  conversations: readonly Conversation[],
): Promise<{ summary: ProjectSummary; threads: ProjectThread[] }> {
  const { id, name, folder, threadId, createdAt, status, monthlyCapUsd } = project;
  const threads = await threadsOf(state, project, personas, conversations);
  // Only an active project is asked what holds it up. In the sum below this counts as 1 only if
  // nothing else waits: 0 becomes 1, but 3 stays 3.
  const heldUp = status === 'active' ? await heldUpBy(state, project, conversations) : undefined;
  // What holds a project up waits for the person, too.
  const waitingOnYou = (await waitingIn(state, project, threads, conversations)) || Number(heldUp !== undefined);
  const working = threads.filter((thread) => thread.state === 'working').length;
  const coordinatorId = coordinatorIdOf(project);
  // Takes in the runs of all the conversations given, not just those of threads, so the
  // coordinator's own runs count towards spending and activity.
  const runs = runsIn(conversations);
  const { costUsd, costStatus } = costOfRuns(startedIn(runs, nowOf(state)));
  // A run that has not ended counts with its start. The reduce below begins at `createdAt`, so a
  // project without runs still has a last activity.
  const times = runs.map(({ endedAt, startedAt }) => endedAt ?? startedAt);
  const summary: ProjectSummary = {
    kind: 'project',
    id,
    name,
    folder,
    threadId,
    createdAt,
    status,
    monthlyCapUsd,
    state: stateOf(project, waitingOnYou, working),
    coordinatorId,
    coordinatorName: personas.find((persona) => persona.id === coordinatorId)?.name ?? coordinatorId,
    spendUsd: costUsd,
    spendStatus: costStatus,
    doneCount: items.filter((item) => item.status === 'done').length,
    itemCount: items.length,
    working,
    waitingOnYou,
    ...(heldUp !== undefined && { heldUp }),
    threadIds: [threadId, ...threads.map((thread) => thread.threadId)],
    lastActivityAt: times.reduce((latest, time) => (time > latest ? time : latest), createdAt),
  };
  return { summary, threads };
}

/**
 * The order matters: a status other than active wins over everything, and waiting wins over
 * working. An active project with one open question and two working threads is 'waiting'.
 */
function stateOf({ status }: Project, waitingOnYou: number, working: number): ProjectState {
  if (status !== 'active') return status;
  if (waitingOnYou > 0) return 'waiting';
  return working > 0 ? 'working' : 'idle';
}

/** The work that was handed out, the newest first. */
export async function threadsOf(
  state: ProjectsState,
  project: Project,
  personas: readonly Persona[],
  conversations: readonly Conversation[],
): Promise<ProjectThread[]> {
  const threads = await Promise.all(
    conversations
      .filter(isThread)
      .map((one) => unlessUnreadable(threadOf(state, project, personas, one, conversations))),
  );
  // A thread for which `unlessUnreadable` gave null is dropped, so it is missing from the counts
  // in the summary, too.
  return threads.filter((thread) => thread !== null).toSorted((a, b) => (a.startedAt < b.startedAt ? 1 : -1));
}

async function threadOf(
  { threads }: ProjectsState,
  project: Project,
  personas: readonly Persona[],
  conversation: Conversation,
  conversations: readonly Conversation[],
): Promise<ProjectThread> {
  const { meta, runs } = conversation;
  const { id: threadId, agentId, title, createdAt: startedAt } = meta;
  const last = runs.at(-1);
  const { questions, pending } = await threads.fromTranscript(threadId, actionsIn);
  // A thread without any run yet is treated as running. Questions and pending actions are passed
  // along because the state depends on them as well as on the last run.
  const state = threadStateOf(last?.status ?? 'running', questions.length + pending.length > 0);
  const ended = state !== 'working';
  // A working thread has no result yet, so its transcript is not searched for one. False and an
  // empty string both leave the field out below.
  const result = ended && (await threads.fromTranscript(threadId, resultIn));
  // Only the review of the last run is shown; a verdict on an earlier run no longer speaks for the
  // thread.
  const review = last && (await reviewOfRun(threads, conversations, last));
  // The set removes paths that several runs touched. Below, those outside the project's folder are
  // left out.
  const touched = new Set(runs.flatMap(({ touchedPages }) => touchedPages));
  return {
    threadId,
    agentId,
    agentName: personas.find(({ id }) => id === agentId)?.name ?? agentId,
    title,
    state,
    ...(result && { result }),
    ...(review?.kind === 'done' && review.line && { review: review.line }),
    files: [...touched].filter((path) => isUnderFolder(project.folder, path)),
    ...costOfRuns(runsIn([conversation])),
    startedAt,
    ...(ended && last?.endedAt !== undefined && { endedAt: last.endedAt }),
  };
}

/** The first line of its last words. */
const resultIn = (messages: readonly ThreadMessage[]): string =>
  finalTextOf(messages)
    .split('\n')
    .map((line) => line.trim())
    .find(Boolean) ?? '';

/**
 * Adds up four things: threads that neither work nor are done, open questions and actions of the
 * coordinator, its last run if that failed or was stopped, and pending checkpoints. One stalled
 * thread, two questions, a failed run and three checkpoints make 1 + 2 + 1 + 3 = 7.
 */
async function waitingIn(
  { threads: store, client }: ProjectsState,
  { threadId }: Project,
  threads: readonly ProjectThread[],
  conversations: readonly Conversation[],
): Promise<number> {
  const stalled = threads.filter(({ state }) => state !== 'working' && state !== 'done').length;
  // The coordinator's conversation is not among `threads`, so its questions are counted here. If
  // its transcript gives null, they count as 0.
  const asked = await unlessUnreadable(store.fromTranscript(threadId, actionsIn));
  const last = conversations.find(({ meta }) => meta.id === threadId)?.runs.at(-1);
  const stopped = last?.status === 'failed' || last?.status === 'stopped';
  const threadIds = [threadId, ...threads.map((thread) => thread.threadId)];
  let changes = 0;
  // The ids go out in slices of at most `CHECKPOINT_LIST_IDS`, one request after another. A list
  // that is one id longer than that takes two requests, and their counts are added.
  for (let at = 0; at < threadIds.length; at += CHECKPOINT_LIST_IDS) {
    const some = threadIds.slice(at, at + CHECKPOINT_LIST_IDS);
    changes += (await client['checkpoint.list']({ status: 'pending', threadIds: some })).checkpoints.length;
  }
  return stalled + (asked ? asked.questions.length + asked.pending.length : 0) + Number(stopped) + changes;
}
