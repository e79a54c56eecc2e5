/*
 * Lists what agents have proposed or asked, and carries the person's decisions back into the
 * conversations. Lists are derived from the transcript and then given warnings, which need the
 * personas, their spending this month and the conversation's lineage. Deciding records the outcome
 * or hands it to the cloud, and goOn then runs the next turn to its end. Offers are only recorded:
 * they start no turn.
 */
import { createHash } from 'node:crypto';
import { unlessUnreadable, type ApprovalDecision } from '@corvelane/agents';
import { answerDecision, pendingDecisions } from '@corvelane/agents/actions/decisions';
import { actionsIn, withWarnings, type ConversationActions } from '@corvelane/agents/actions/derive';
import { noteOfferCreated, resolveOffer } from '@corvelane/agents/actions/offers';
import { resolveProposals } from '@corvelane/agents/actions/settle';
import { lineageForReview, type ReviewContext } from '@corvelane/agents/actions/warnings';
import { NO_LONGER_WAITING } from '@corvelane/agents/runtime/calls/claims';
import type { EngineHandlers, ThreadMeta } from '@corvelane/protocol';
import type { Workspace } from '../../workspace/workspace.ts';

/** What waits for the person, and what they decide. A decision answers when the turn that takes it on has ended. */
export function decisionHandlers(workspace: Workspace) {
  const { engine, threads, orchestrator, cloudTurns, person } = workspace;
  const changed = (threadId: string): void => engine.events.emit({ type: 'thread.changed', threadId });

  const agents = async (): Promise<Pick<ReviewContext, 'personas' | 'monthSpendUsd'>> => {
    const personas = await orchestrator.personas();
    return { personas, monthSpendUsd: await threads.monthSpendByPersona(personas.map(({ id }) => id)) };
  };
  // The meta is passed in, as it supplies the lineage only. The transcript is read at each call,
  // so a second call sees what was decided in between.
  const reviewed = async (threadId: string, meta: ThreadMeta | null): Promise<ConversationActions> => {
    const review = { ...(await agents()), ...lineageForReview(meta) };
    return withWarnings(await threads.fromTranscript(threadId, actionsIn), review);
  };
  const goOn = async (threadId: string, decisions: readonly ApprovalDecision[] = []): Promise<{ runId: string }> => {
    // The cloud is asked only for a bare continuation. Null from it means that the turn runs here,
    // and decisions always go to the orchestrator.
    const inCloud = decisions.length === 0 ? await cloudTurns.goOn(threadId) : null;
    const { runId, finished } = inCloud ?? (await orchestrator.continueThread(threadId, { decisions }));
    await finished;
    return { runId };
  };
  const runsInCloud = async (threadId: string): Promise<boolean> =>
    (await threads.readMeta(threadId))?.runsOn === 'cloud';

  return {
    'action.list': async ({ threadId }) => reviewed(threadId, await threads.readMeta(threadId)),
    'action.waiting': async () => {
      // Fetched once for all conversations, where reviewed would fetch it for each.
      const known = await agents();
      const waiting = (await threads.listThreads()).map(async (meta) => {
        const { id: threadId, agentId, title, updatedAt } = meta;
        // A conversation that gives no actions is left out, so that it does not cost the person
        // the whole list.
        const actions = await unlessUnreadable(threads.fromTranscript(threadId, actionsIn));
        if (!actions || actions.pending.length + actions.questions.length === 0) return [];
        const { pending, questions } = withWarnings(actions, { ...known, ...lineageForReview(meta) });
        return [{ threadId, agentId, title, updatedAt, pending, questions }];
      });
      // Each conversation gives a list of one or none, so [[a], [], [b]] becomes [a, b], in the
      // order in which the conversations were listed.
      return { waiting: (await Promise.all(waiting)).flat() };
    },
    'action.resolve': async ({ threadId, approve, reject }) => {
      // Another device may have handed the work on already.
      await orchestrator.bringUpToDate(threadId);
      // Read after the update above, since the origin of every task dispatched below is built from
      // it.
      const meta = await threads.readMeta(threadId);
      const personas = await orchestrator.personas();
      const { started } = await resolveProposals(threads, threadId, {
        approve,
        reject,
        by: person,
        // An agent that is no longer among the personas is named by its id.
        nameOf: (agent) => personas.find(({ id }) => id === agent)?.name ?? agent,
        // The task id depends on the conversation and the proposal alone: approving the same
        // proposal again, here or elsewhere, gives the same "tsk_" and 24 hex digits.
        dispatch: (action, proposalId) =>
          workspace.tasks.dispatch(action, { ...originOf(threadId, meta), taskId: taskIdFor(threadId, proposalId) }),
      });
      await threads.tellOthers(threadId);
      changed(threadId);
      // Without decisions, as they are already recorded, so the cloud may take this turn.
      if (started) await goOn(threadId);
      // Derived anew after the turn, which may itself have made proposals.
      const { pending, dispatched } = await reviewed(threadId, meta);
      return { pending, dispatched };
    },
    'action.answer': async ({ threadId, ...answer }) => {
      // Worked out before the place of the run is known, because the cloud branch needs it as
      // well, to tell a refusal from an answer.
      const decision = answerDecision(await threads.readMessages(threadId), answer);
      if (await runsInCloud(threadId)) {
        // Null stands for a refusal, as in action.dismiss. Without a local decision the answer is
        // still sent on, and only the local path below insists on one.
        const words = decision?.approved === false ? null : answer.answer;
        return { runId: await cloudTurns.answer(threadId, answer.id, words, answer.allowForChat) };
      }
      if (!decision) throw new Error(NO_LONGER_WAITING);
      return goOn(threadId, [decision]);
    },
    'action.dismiss': async ({ threadId, id }) => {
      if (await runsInCloud(threadId)) return { runId: await cloudTurns.answer(threadId, id, null) };
      const decisions = await pendingDecisions(threads, threadId, [], [id]);
      // Needed before goOn: an empty list would count there as a bare continuation and start a
      // turn, possibly in the cloud, though nothing was dismissed.
      if (decisions.length === 0) throw new Error(NO_LONGER_WAITING);
      return goOn(threadId, decisions);
    },
    'offer.resolve': async ({ threadId, ...answer }) => {
      await resolveOffer(threads, threadId, { ...answer, by: person });
      changed(threadId);
      return {};
    },
    'offer.created': async ({ threadId, ...created }) => {
      await noteOfferCreated(threads, threadId, { ...created, by: person });
      changed(threadId);
      return {};
    },
  } satisfies Partial<EngineHandlers>;
}

/** The same on every device on which the person may say yes. */
const taskIdFor = (threadId: string, proposalId: string): string =>
  `tsk_${createHash('sha256').update(`${threadId} ${proposalId}`).digest('hex').slice(0, 24)}`;

/** The conversation's own place in the chain and its model, however long after the proposal the approval comes. */
const originOf = (threadId: string, meta: ThreadMeta | null) => ({
  runId: '',
  threadId,
  agentId: meta?.agentId ?? '',
  spawnDepth: meta?.spawnDepth ?? 0,
  ancestorIds: meta?.ancestorIds ?? [],
  ...(meta?.runModelRef && { modelRef: meta.runModelRef }),
});
