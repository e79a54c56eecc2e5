// One try at a turn's answer: the conversation goes to the model, its loop runs, and what came of it is stored.
import type { ThreadMessage } from '@corvelane/protocol';
import type { LanguageModel, UIMessage } from 'ai';
import { forRun, ownClaims, withClaims } from '../../../threads/messages/claims.ts';
import { fromUIMessages, toUIMessages } from '../../../threads/messages/messages.ts';
import { notingCalls } from '../../calls/claims.ts';
import { createLoopGuard } from '../../calls/loop-guard.ts';
import { endingOnTime } from '../../calls/tool-time-limit.ts';
import { streamModelLoop, type StepEnd } from '../../model/model-loop.ts';
import { readStream, type StreamedReply } from '../../model/read-stream.ts';
import { requestMessages } from '../../model/request-messages.ts';
import { wasTakenOver } from '../taken-over.ts';
import type { Turn } from '../turn-state.ts';
import { answeredLast } from './answered-last.ts';
import { cutShortReply, saysSomething } from './cut-short.ts';
import { endedByLimit } from './end-by-limit.ts';
import { PartialReply } from './partial-reply.ts';

/** Answers what the model wrote. */
export async function runAttempt(turn: Turn, model: LanguageModel, pruning: boolean): Promise<string> {
  const { params, identity, setup, run, caps, meter, message } = turn;
  const { threadId } = identity;
  const answered = new Set(setup.decisions.flatMap(({ toolCallId }) => toolCallId ?? []));
  const held = await params.store.readMessagesSinceDigest(threadId);
  const claims = ownClaims(held, run.id);
  const stored = answeredLast(forRun(held, run.id), answered);
  const prior = stored.filter(({ id }) => id !== message?.id);
  const extended = message ? undefined : await unfinishedReply(stored);

  const guard = createLoopGuard();
  const workspaceTools = turn.parts.workspaceTools(setup.context, setup.toolOptions);
  const tools = guard.wrap(notingCalls(endingOnTime(workspaceTools), turn.begunCalls));
  const steps: StepEnd[] = [];
  const stream = await streamModelLoop(turn, {
    model,
    tools,
    guard,
    messages: await requestMessages(turn, prior, tools),
    startsWithDigest: prior[0]?.metadata?.digest === true,
    pruning,
    onStep: (step) => void steps.push(step),
  });
  // Until a call has its result it is kept as answered, so that no crash opens the question again.
  const asStored = (message: UIMessage): ThreadMessage[] =>
    withClaims(storedReply(turn, cutShortReply(message, extended)), claims);
  const unfinished = params.store.unfinishedReply(run, () => partial.message && asStored(partial.message)[0]);
  const partial = new PartialReply(extended, unfinished.grown);
  const heard = { tools, run: setup.context, extended, partial, onEvent: params.onEvent };
  try {
    const reply = await readStream(stream, heard);
    const { aborted } = setup.signal;
    const stopped = endedByLimit(run, caps, {
      costUsd: meter.price(),
      loops: guard.stop(),
      steps: steps.length,
      goesOn: steps.at(-1)?.goesOn ?? false,
      timedOut: reply.cutOff && !aborted,
      timeIsUp: Date.now() >= turn.deadline,
    });
    if (!wasTakenOver(setup.signal)) await storeReply(turn, { reply, extended });
    await unfinished.drop();
    run.status = aborted ? 'cancelled' : stopped ? 'stopped' : 'succeeded';
    return reply.text;
  } catch (error) {
    // Whoever ends the run finds all that was said, also what the transcript could not take.
    await unfinished.write();
    throw error;
  }
}

/** The reply that a turn without a new message goes on with. Nothing may be added to a digest. */
async function unfinishedReply(stored: readonly ThreadMessage[]): Promise<UIMessage | undefined> {
  const last = stored.at(-1);
  if (last?.role !== 'assistant' || last.metadata?.digest) return undefined;
  return (await toUIMessages([last]))[0];
}

function storedReply({ identity, run, parts }: Turn, message: UIMessage): ThreadMessage[] {
  const marks = { runId: run.id, modelRef: identity.modelRef, at: new Date().toISOString() };
  return saysSomething(message) ? parts.markOffers(fromUIMessages([message], marks)) : [];
}

async function storeReply(
  turn: Turn,
  { reply, extended }: { reply: StreamedReply; extended?: UIMessage | undefined },
): Promise<void> {
  const { store } = turn.params;
  const { threadId } = turn.identity;
  const produced = storedReply(turn, reply.cutOff ? cutShortReply(reply.message, extended) : reply.message);
  if (!extended) return store.appendMessages(threadId, produced);
  if (produced.length === 0) return;
  // What came in from elsewhere meanwhile stays, too.
  await store.changeMessages(threadId, (held) => [...held.filter(({ id }) => id !== extended.id), ...produced]);
}
