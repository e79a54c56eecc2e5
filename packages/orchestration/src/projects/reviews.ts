// Each result of a thread is judged before its coordinator reads of it, by an agent that did not do the work.
import { finalTextOf } from '@corvelane/agents/actions/reports';
import { textOf } from '@corvelane/agents/threads/messages/messages';
import type { AgentRun, Project, ThreadMessage, ThreadMeta } from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import type { ProjectReview } from '../scheduler/projects.ts';
import { conversationsOf, isThread } from './conversations.ts';
import { isSpent } from './limits.ts';
import { REVIEW_ATTEMPTS, reviewConversation, reviewFailed, reviewOfRun } from './review-records.ts';
import { coordinatorOf, type ProjectsState } from './state.ts';
import { projectOfTurn } from './turns.ts';

/**
 * The caller gets a final answer without a verdict: there is nothing to wait for and no line to
 * pass on. It is given when the conversation is no thread, its project cannot be found, or the
 * project is paused.
 */
const NO_REVIEW: ProjectReview = { pending: false, line: null };
/**
 * Carries no line, since the verdict is not known yet. The caller has to ask again to get it.
 */
const TO_COME: ProjectReview = { pending: true };

/** Starts the review that a thread's run still needs, without waiting for it: whoever asks will ask again. */
export async function reviewThread(state: ProjectsState, child: ThreadMeta, run: AgentRun): Promise<ProjectReview> {
  const { list, threads, reviewsStarting, failedReviews } = state;
  const project = isThread({ meta: child }) ? await list.find(child.projectId) : undefined;
  if (!project || project.status === 'paused') return NO_REVIEW;
  const conversations = await conversationsOf(threads, project.id);
  const review = await reviewOfRun(threads, conversations, run);
  if (review.kind === 'done') return { pending: false, line: review.line };
  // Until a starting review shows up among the conversations, `reviewOfRun` still answers 'none'.
  // The set bridges that gap.
  if (review.kind === 'running' || reviewsStarting.has(run.id)) return TO_COME;
  const before = reviewConversation(conversations, run);
  const failures = failedReviews.get(run.id) ?? [];
  // Runs that were recorded and starts that threw use up the same allowance. One failed run and
  // one failed start make 1 + 1 = 2, so no third attempt begins and the last start error becomes
  // the line.
  if ((before?.runs.length ?? 0) + failures.length >= REVIEW_ATTEMPTS) {
    return { pending: false, line: reviewFailed(failures.at(-1)) };
  }
  // The result keeps until there is money to look at it.
  if (isSpent(state, project, conversations)) return TO_COME;
  // No await lies between the look into this set and this add, so of two callers asking at once
  // only one starts the review.
  reviewsStarting.add(run.id);
  startReview(state, project, child, run, before?.meta.id)
    .catch((error: unknown) => {
      // `failures` is still current here, because the set keeps other starts for this run out
      // until this one has settled. The reasons live in memory only, so a restart forgets them.
      failedReviews.set(run.id, [...failures, reasonOf(error)]);
      console.warn(`project review could not start for ${child.id}`, error);
    })
    .finally(() => reviewsStarting.delete(run.id));
  return TO_COME;
}

/**
 * A missing coordinator makes `coordinatorOf` throw, which `reviewThread` records as a failed
 * start. `threadId` is undefined unless an earlier attempt left a conversation to go on in.
 */
async function startReview(
  state: ProjectsState,
  project: Project,
  child: ThreadMeta,
  run: AgentRun,
  threadId: string | undefined,
): Promise<void> {
  const { orchestrator, threads, scheduler } = state;
  const personas = await orchestrator.personas();
  // The same pair of ids by which `reviewConversation` finds the review of a run.
  const reviewOf = { threadId: child.id, runId: run.id };
  await scheduler.startProjectRun({
    persona: coordinatorOf(project, personas),
    personas,
    threadId,
    title: `Review of ${child.title}`,
    prompt: reviewPrompt(child, run, await threads.readMessages(child.id)),
    hidden: true,
    project: await projectOfTurn(state, project, { role: 'review', personas, reviewOf }),
    ledBy: run.id,
  });
}

function reviewPrompt(
  { title }: Pick<ThreadMeta, 'title'>,
  { status, errorMessage, touchedPages }: Pick<AgentRun, 'status' | 'errorMessage' | 'touchedPages'>,
  messages: readonly ThreadMessage[],
): string {
  // The first message of the user is taken as the brief; later ones are not shown to the reviewer.
  const brief = messages.find(({ role }) => role === 'user');
  const lines = [
    `Review the thread "${title}" of this project.`,
    '',
    '## Its brief',
    (brief && textOf(brief).trim()) || '(none recorded)',
    '',
    '## Its report',
    finalTextOf(messages) || '(it ended without a report)',
    '',
    status === 'succeeded' ? '' : errorMessage ? `It ended ${status}: ${errorMessage}.` : `It ended ${status}.`,
    ...(touchedPages.length > 0 ? ['## Files it touched', ...touchedPages.map((path) => `- ${path}`)] : ['']),
  ];
  // An empty line stays only if the line before it has text, so optional parts leave no double
  // gaps. After a successful run without touched files three empty strings follow the report, and
  // just the first is kept.
  return lines.filter((line, at) => line || lines[at - 1]).join('\n');
}
