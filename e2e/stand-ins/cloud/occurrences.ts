// Runs of tasks: those of the cloud, which the person judges here, and those that devices report.
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import type { Registration } from '@corvelane/protocol/model/cloud/cloud-registrations';
import { CommandRequest, type CommandErrorCode } from '@corvelane/protocol/model/cloud/cloud-resources';
import {
  DeviceOccurrenceRequest,
  DeviceOccurrencesRemoval,
  OCCURRENCE_LANES_WINDOW_MS,
  OccurrenceList,
  OccurrenceReceipt,
  OccurrenceThreads,
  OccurrenceVerdictRequest,
  type ElsewhereOccurrence,
} from '@corvelane/protocol/model/cloud/shared-occurrences';
import { newOccurrenceId, type Occurrence, type Step } from '@corvelane/protocol/model/work/occurrences';
import { ThreadMeta } from '@corvelane/protocol/model/threads/threads';
import { randomId } from '@corvelane/protocol/util/random-id';
import { openThread, openWorkspace } from './access.ts';
import { refuse } from './refusal.ts';
import { route, type Call, type Route } from './route.ts';
import { startRun } from './runs.ts';
import { actorOf, changed, type Cloud, type Person, type Workspace } from './state.ts';
import { newThread } from './threads.ts';
import { receipt } from './workspaces.ts';

/** What the cloud ran, by the occurrence's id. */
export type CloudOccurrences = Map<string, { person: Person; occurrence: Occurrence }>;
/** What devices ran, by the device's copy and the occurrence's id. */
export type DeviceOccurrences = Map<string, { person: Person; entry: ElsewhereOccurrence }>;

/**
 * Replaces the stored occurrence as a whole, since occurrences are copied on change and not edited
 * in place. The number returned is the sequence that decide puts into its receipt.
 */
function keep(workspace: Workspace, person: Person, occurrence: Occurrence): number {
  workspace.occurrences.set(occurrence.id, { person, occurrence });
  return changed(workspace, { kind: 'occurrence.changed', occurrenceId: occurrence.id });
}

/** Runs approved work now, in a conversation of its own. */
export function fire(cloud: Cloud, workspace: Workspace, person: Person, registration: Registration): void {
  const { kind, subjectId } = registration;
  const startedAt = cloud.clock.instant();
  // A routine's subject id serves as the id of the agent that runs it. Other kinds go to the
  // assistant.
  const agentId = kind === 'routine' ? subjectId : ASSISTANT_ID;
  const meta = { id: randomId('thr_'), agentId, title: 'In the cloud', createdAt: startedAt, updatedAt: startedAt };
  const thread = newThread(cloud, person, workspace.id, ThreadMeta.parse({ ...meta, runsOn: 'cloud' }));
  // Just tasks get an occurrence. Other kinds start a run in the new thread and record nothing
  // more here.
  if (kind !== 'task') {
    startRun(cloud, { person, workspace, thread, trigger: kind });
    return;
  }
  // The occurrence and the call below must share this very step object, because withStep finds the
  // step by identity and an equal copy would match nothing.
  const steps: Step[] = [{ state: 'pending', runIds: [] }];
  const id = newOccurrenceId();
  const occurrence: Occurrence = { id, taskId: subjectId, trigger: 'manual', status: 'running', startedAt, steps };
  workOn(cloud, workspace, person, { occurrence, step: steps[0]!, threadId: meta.id });
}

/** Lets an agent carry out a step, which ends it as its run ends. */
function workOn(
  cloud: Cloud,
  workspace: Workspace,
  person: Person,
  { occurrence, step, threadId }: { occurrence: Occurrence; step: Step; threadId: string },
): Occurrence {
  const thread = openThread(cloud, person, threadId);
  const about = { taskId: occurrence.taskId, occurrenceId: occurrence.id };
  const run = startRun(cloud, { person, workspace, thread, trigger: 'task', about });
  // The new run id is appended, so earlier attempts stay on record: a step with runs [r1] that is
  // tried again has [r1, r2]. Both threadsOf and the callback below find their way by these ids.
  const working = withStep(occurrence, step, { state: 'running', runIds: [...step.runIds, run.id] });
  keep(workspace, person, working);
  // Not awaited, so the caller gets the occurrence in its running state at once and the outcome is
  // kept whenever the run ends.
  void run.ended.then(({ status }) => {
    // Read again from the map, because withStep has made new objects since and other steps may
    // have moved on. The step passed in is no longer the stored one, so the run id finds it.
    const now = workspace.occurrences.get(occurrence.id)?.occurrence;
    const current = now?.steps.find(({ runIds }) => runIds.includes(run.id));
    if (!now || current?.state !== 'running') return;
    const state = status === 'succeeded' ? 'done' : 'failed';
    keep(workspace, person, settled(cloud, withStep(now, current, { state })));
  });
  return working;
}

/**
 * Copies the occurrence with one step changed and sets its status to running, which is how a
 * failed occurrence comes back to life on a retry. Callers that may have finished the last step
 * pass the result through settled.
 */
const withStep = (occurrence: Occurrence, step: Step, change: Partial<Step>): Occurrence => ({
  ...occurrence,
  status: 'running',
  steps: occurrence.steps.map((each) => (each === step ? { ...each, ...change } : each)),
});

/** Over when its last step is. */
function settled(cloud: Cloud, occurrence: Occurrence): Occurrence {
  // One failed step ends the occurrence whatever the others are, while done needs all of them. So
  // [done, failed, pending] gives failed, [done, done] gives done, and [done, pending] comes back
  // unchanged without an end time.
  const states = occurrence.steps.map(({ state }) => state);
  const status = states.includes('failed') ? 'failed' : states.every((state) => state === 'done') ? 'done' : null;
  return status ? { ...occurrence, status, endedAt: cloud.clock.instant() } : occurrence;
}

export function occurrenceRoutes(cloud: Cloud): Route[] {
  const at = '/api/workspaces/:id/occurrences';
  // Asks for the editor role even where the caller just reads, as the threads route does.
  const openOccurrence = (person: Person, { id, occurrence = '' }: Readonly<Record<string, string>>) => {
    const workspace = openWorkspace(cloud, person, id, 'editor');
    const found = workspace.occurrences.get(occurrence);
    // Somebody else's occurrence is answered exactly like one that does not exist, so the answer
    // does not reveal it.
    return found?.person === person ? { workspace, occurrence: found.occurrence } : refuse('not_found');
  };
  // Goes from steps to runs to threads, leaving out runs that are unknown or another person's. The
  // set drops repeats, as a retry goes on in the same thread: runs r1 and r2 of one thread give
  // one id.
  const threadsOf = (person: Person, { steps }: Pick<Occurrence, 'steps'>): string[] => {
    const runs = steps.flatMap(({ runIds }) => runIds.map((runId) => cloud.runs.get(runId)));
    return [...new Set(runs.flatMap((run) => (run?.person === person ? [run.record.threadId] : [])))];
  };

  /** The person's word on an occurrence that waits for it in one of its steps. */
  const decide = <Body extends typeof CommandRequest>(
    action: string,
    body: Body,
    {
      code,
      fits,
      act,
    }: {
      /**
       * The refusal given when no step fits.
       */
      code: CommandErrorCode;
      /**
       * Picks the step that the action is about. The first match in step order is taken.
       */
      fits: (step: Step, occurrence: Occurrence) => boolean;
      /**
       * Returns the next occurrence, which decide then keeps and sends back. It may refuse
       * instead, and then decide keeps nothing.
       */
      act: (occurrence: Occurrence, step: Step, call: Call<CommandRequest>, workspace: Workspace) => Occurrence;
    },
  ): Route =>
    route(`POST ${at}/:occurrence/${action}`, { body, answer: OccurrenceReceipt }, (call) => {
      const { workspace, occurrence } = openOccurrence(call.person, call.params);
      const step = occurrence.steps.find((each) => fits(each, occurrence)) ?? refuse(code);
      const next = act(occurrence, step, call, workspace);
      // No await lies between act and keep, so the callback of a run that workOn has just started
      // cannot come in between and be overwritten. For such a run the occurrence is kept a second
      // time, and the receipt carries the later sequence.
      return { ...receipt(workspace, call.body, keep(workspace, call.person, next)), occurrence: next };
    });

  const workAgain = (occurrence: Occurrence, step: Step, { person }: Call, workspace: Workspace): Occurrence => {
    // Goes on in the thread of the step's first run that belongs to the person, so the agent has
    // the earlier conversation. A step without such a run is refused.
    const threadId = threadsOf(person, { steps: [step] })[0] ?? refuse('occurrence_step_has_no_run');
    return workOn(cloud, workspace, person, { occurrence, step, threadId });
  };
  const stopped = (occurrence: Occurrence): Occurrence => ({
    ...occurrence,
    status: 'cancelled',
    endedAt: cloud.clock.instant(),
  });

  return [
    route(`GET ${at}`, { answer: OccurrenceList }, ({ params, query, person }) => {
      const workspace = openWorkspace(cloud, person, params['id']);
      const taskId = query.get('taskId');
      // The oldest end time still listed. Instants in this one UTC form sort as text in order of
      // time, so plain string comparison is enough below.
      const recent = new Date(cloud.clock.now().getTime() - OCCURRENCE_LANES_WINDOW_MS).toISOString();
      // Asking for a task gives its occurrences of whatever age. Otherwise the window applies, and
      // one that has not ended falls back to the limit itself, which passes the comparison, so
      // running work is listed however long ago it began.
      const isAsked = (occurrence: Occurrence): boolean =>
        taskId ? occurrence.taskId === taskId : (occurrence.endedAt ?? recent) >= recent;
      const mine = <Kept extends { person: Person }>(all: Map<string, Kept>): Kept[] =>
        [...all.values()].filter((each) => each.person === person);
      return {
        occurrences: mine(workspace.occurrences)
          .map(({ occurrence }) => occurrence)
          .filter(isAsked),
        elsewhere: mine(workspace.elsewhere)
          .map(({ entry }) => entry)
          .filter(({ occurrence }) => isAsked(occurrence)),
      };
    }),

    route(`GET ${at}/:occurrence/threads`, { answer: OccurrenceThreads }, ({ params, person }) => ({
      threadIds: threadsOf(person, openOccurrence(person, params).occurrence),
    })),

    decide('verdict', OccurrenceVerdictRequest, {
      code: 'occurrence_not_in_review',
      fits: ({ state }) => state === 'review',
      act(occurrence, step, call, workspace) {
        // Parsed again because decide hands the call on typed as a plain CommandRequest, which has
        // no verdict.
        const { verdict } = OccurrenceVerdictRequest.parse(call.body);
        if (verdict === 'stop') return stopped(occurrence);
        if (verdict === 'changes') return workAgain(occurrence, step, call, workspace);
        return settled(cloud, withStep(occurrence, step, { state: 'done' }));
      },
    }),
    decide('tick', CommandRequest, {
      code: 'occurrence_not_awaiting_person',
      fits: ({ state }) => state === 'awaiting-person',
      act: (occurrence, step, { person }) =>
        settled(cloud, withStep(occurrence, step, { state: 'done', tickedBy: actorOf(person) })),
    }),
    decide('retry', CommandRequest, {
      code: 'occurrence_not_failed',
      // Both must have failed: the step says what to run again, the occurrence that it is over.
      fits: ({ state }, { status }) => status === 'failed' && state === 'failed',
      act: workAgain,
    }),
    decide('cancel', CommandRequest, {
      code: 'occurrence_not_cancellable',
      // Looks at the occurrence alone, so the first step matches and merely serves to get past the
      // search. An occurrence without steps is refused.
      fits: (_, { status }) => status === 'running' || status === 'waiting',
      act: stopped,
    }),

    route(
      'PUT /api/workspaces/:id/device-occurrences/:occurrence',
      { body: DeviceOccurrenceRequest },
      ({ body: { replicaId, deviceName, occurrence }, params, person }) => {
        const workspace = openWorkspace(cloud, person, params['id']);
        const { id } = occurrence;
        if (id !== params['occurrence']) refuse('INVALID_REQUEST');
        // Keyed by device copy and occurrence, so a repeated report replaces the earlier one while
        // two devices can each report the same occurrence side by side.
        workspace.elsewhere.set(`${replicaId} ${id}`, { person, entry: { replicaId, deviceName, occurrence } });
        changed(workspace, { kind: 'occurrence.changed', occurrenceId: id });
      },
    ),

    route(
      'DELETE /api/workspaces/:id/device-occurrences',
      { body: DeviceOccurrencesRemoval },
      ({ body, params, person }) => {
        const workspace = openWorkspace(cloud, person, params['id']);
        for (const [key, { person: by, entry }] of workspace.elsewhere) {
          if (by !== person || entry.replicaId !== body.replicaId) continue;
          // A Map can lose its current entry during iteration without skipping the next. Each
          // removal is announced on its own, since a change names a single occurrence.
          workspace.elsewhere.delete(key);
          changed(workspace, { kind: 'occurrence.changed', occurrenceId: entry.occurrence.id });
        }
      },
    ),
  ];
}
