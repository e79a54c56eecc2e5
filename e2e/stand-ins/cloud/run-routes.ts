// Asking for runs in the cloud, following them, and deciding what they leave for the person.
import { AnswerQuestionRequest, IssueRunRequest, ThreadRunReceipt } from '@corvelane/protocol/model/cloud/cloud-runs';
import { isObject, textField } from '@corvelane/protocol/util/objects';
import { openThread, openWorkspace } from './access.ts';
import { applyChange } from './proposals.ts';
import { checkFunding } from './provider-keys.ts';
import { refuse } from './refusal.ts';
import { plainRoute, route, type Route } from './route.ts';
import { startRun, type CloudRun } from './runs.ts';
import { sessionOf } from './sessions.ts';
import type { Cloud, Person } from './state.ts';
import type { Thread } from './threads.ts';

/**
 * These routes start runs, let a device follow or end them, and settle the questions and changes
 * that a run left in its thread. Handlers first find the thread or run on behalf of the person who
 * asks, and refuse before they touch anything. Those that answer with a run id do not wait for the
 * run, which goes on by itself after startRun returns.
 */
export function runRoutes(cloud: Cloud): Route[] {
  // Somebody else's run is refused just like one that does not exist, so the answer does not give
  // away that the id is in use.
  const runOf = (person: Person, id = ''): CloudRun => {
    const run = cloud.runs.get(id);
    return run?.person === person ? run : refuse('not_found');
  };
  // The workspace comes from the thread, not from the request. The three fields are those that
  // startRun requires, so handlers can pass the result on whole.
  const threadOf = (person: Person, id?: string) => {
    const thread = openThread(cloud, person, id);
    return { person, thread, workspace: openWorkspace(cloud, person, thread.workspaceId) };
  };

  return [
    route(
      'POST /api/threads/:id/runs',
      { body: IssueRunRequest, answer: ThreadRunReceipt },
      ({ body, params, person }) => {
        const place = threadOf(person, params['id']);
        // Has to come before startRun, which registers the run at once: if this throws, no run is
        // left behind.
        checkFunding(cloud, person, body);
        // Called only for its refusal; the run it finds is not used further.
        if (body.continues) runOf(person, body.continues);
        return { runId: startRun(cloud, { ...place, funding: body.funding }).id };
      },
    ),

    plainRoute('GET /api/runs/:id/events', ({ request, params }, response) => {
      // The server looks up no session for a plain route, so this one does it itself.
      const session = sessionOf(cloud, request.headers.cookie);
      if (!session) return { status: 401 };
      // follow returns nothing, which tells the server to write no reply and leave the response
      // open for events.
      return runOf(session.person, params['id']).stream.follow(response);
    }),

    route('POST /api/runs/:id/end', {}, ({ params, person }) => runOf(person, params['id']).stop.abort()),

    route(
      'POST /api/threads/:id/questions/:question/answer',
      { body: AnswerQuestionRequest, answer: ThreadRunReceipt },
      ({ body: { answer }, params, person }) => {
        const place = threadOf(person, params['id']);
        // Settled before the run starts, so that the run finds the answer in the thread.
        settleQuestion(place.thread, params['question'], { state: 'output-available', output: answer }, true);
        return { runId: startRun(cloud, place).id };
      },
    ),

    route('POST /api/threads/:id/questions/:question/dismiss', { answer: ThreadRunReceipt }, ({ params, person }) => {
      const place = threadOf(person, params['id']);
      // A dismissed question gets no output, yet a new run follows here too, so that the agent can
      // go on without an answer.
      settleQuestion(place.thread, params['question'], { state: 'output-denied' }, false);
      return { runId: startRun(cloud, place).id };
    }),

    route('POST /api/threads/:id/checkpoints/:change/apply', { answer: ThreadRunReceipt }, ({ params, person }) => {
      const place = threadOf(person, params['id']);
      const change = place.thread.checkpoints.get(params['change'] ?? '') ?? refuse('not_found');
      const apply = () => applyChange(cloud, place.workspace, place.thread, change);
      // The change is applied as the only step of the new run, not in this request. If the run is
      // stopped before it gets there, nothing is applied. Giving steps also leaves the next
      // waiting script for a later run.
      return { runId: startRun(cloud, { ...place, steps: [{ wait: apply }] }).id };
    }),

    route('POST /api/threads/:id/checkpoints/:change/reject', {}, ({ params, person }) => {
      const { thread } = threadOf(person, params['id']);
      const change = thread.checkpoints.get(params['change'] ?? '') ?? refuse('not_found');
      // Replaces the entry with a changed copy under the same id. Unlike applying, rejecting
      // starts no run.
      thread.checkpoints.set(change.id, { ...change, status: 'rejected', endedAt: cloud.clock.instant() });
      thread.updatedAt = cloud.clock.instant();
    }),
  ];
}

/** Finds it by its own id or by that of its call. Nobody answers a question twice. */
function settleQuestion(thread: Thread, id: string | undefined, outcome: object, approved: boolean): void {
  // The state is part of the test: once settled, a part no longer matches, and a second answer
  // ends in not_found.
  const isAsked = (part: unknown): part is Record<string, unknown> =>
    isObject(part) &&
    part['state'] === 'approval-requested' &&
    (textField(part['approval'], 'id') === id || part['toolCallId'] === id);
  const asking = thread.messages.findIndex(({ parts }) => parts.some(isAsked));
  // Without a match the index is -1, which holds no message, so it refuses before anything is
  // written.
  const message = thread.messages[asking] ?? refuse('not_found');
  // The approval keeps its id. Dismissing a part with approval { id: 'ask_1' } gives the state
  // 'output-denied' and the approval { id: 'ask_1', approved: false }; other parts pass unchanged.
  const settled = (part: unknown): unknown =>
    isAsked(part) ? { ...part, ...outcome, approval: { ...(part['approval'] as object), approved } } : part;
  thread.messages[asking] = { ...message, parts: message.parts.map(settled) };
  thread.revision += 1;
}
