// A run in the cloud tells what it does on a stream. That may be silent for minutes, break off or say things that this
// version does not know: what came of the run always stands in the conversation.
import { setTimeout as pause } from 'node:timers/promises';
import { pathId, safeReadAnswer } from '@corvelane/protocol/model/cloud/cloud-requests';
import { RUN_STREAM_END_EVENT, RUN_STREAM_ENGINE_EVENT } from '@corvelane/protocol/model/cloud/cloud-runs';
import type { ThreadRecord } from '@corvelane/protocol/model/cloud/cloud-threads';
import { parseJson } from '@corvelane/storage';
import { cloudFailureKind } from '@corvelane/storage/cloud/failures';
import type { CloudTurnsState } from './state.ts';

/** How long to wait before a stream that brought nothing is opened again. */
const PAUSES_MS = [0, 1000, 2000, 5000, 10_000, 30_000];

type IsOver = (there: ThreadRecord) => boolean;

const runIsOver =
  (runId: string): IsOver =>
  ({ runs }) =>
    runs.some(({ id, status }) => id === runId && status !== 'running');

export const changeIsDecided =
  (changeId: string): IsOver =>
  ({ checkpoints }) =>
    checkpoints.some(({ id, status }) => id === changeId && status !== 'pending');

/** Most starts of the application follow no run. Load them before asking for one, whose first words would be missed. */
export const streamReaders = () =>
  Promise.all([import('@corvelane/storage/cloud/event-stream'), import('@corvelane/protocol/ipc/events')]);

/** Answers the conversation as the cloud has it once the run is over, or null when it could not be read then. */
export async function follow(
  state: CloudTurnsState,
  runId: string,
  threadId: string,
  isOver: IsOver = runIsOver(runId),
): Promise<ThreadRecord | null> {
  const { following, unsettled } = state;
  const over = new AbortController();
  following.set(runId, { threadId, over });
  try {
    for (let silent = 0; ;) {
      const stream = await readStream(state, { runId, threadId, isOver, over });
      if (stream.there) return stream.there;
      const there = await readConversation(state, threadId);
      if (!there) unsettled.add(threadId);
      if (stream.ended || !there || isOver(there)) return there;
      silent = stream.brought ? 0 : silent + 1;
      await pause(PAUSES_MS[Math.min(silent, PAUSES_MS.length - 1)], undefined, over).catch(() => undefined);
    }
  } catch (error) {
    unsettled.add(threadId);
    throw error;
  } finally {
    if (following.get(runId)?.over === over) following.delete(runId);
  }
}

/** A write that waits would keep the conversation from being read. */
export async function readConversation({ threads }: CloudTurnsState, threadId: string): Promise<ThreadRecord | null> {
  await threads.flush();
  return threads.pull(threadId);
}

interface Heard {
  /** The run said that it was over. */
  ended: boolean;
  brought: boolean;
  /** Set when the run was over already. */
  there?: ThreadRecord;
}

interface Reading {
  readonly runId: string;
  readonly threadId: string;
  readonly isOver: IsOver;
  readonly over: AbortController;
}

async function readStream(state: CloudTurnsState, { runId, threadId, isOver, over }: Reading): Promise<Heard> {
  const { scope, events } = state;
  const heard: Heard = { ended: over.signal.aborted, brought: false };
  if (heard.ended) return heard;
  const [{ cloudEvents }, { RunStreamEvent }] = await streamReaders();
  const done = new AbortController();
  let isOpen = false;
  let looking: Promise<void> = Promise.resolve();
  // What a run did before its stream was opened is not told again.
  const look = async (): Promise<void> => {
    const there = await readConversation(state, threadId);
    if (!there || !isOver(there)) return;
    heard.there = there;
    done.abort();
  };
  try {
    await cloudEvents(
      scope.signedIn(),
      `/api/runs/${pathId(runId)}/events`,
      AbortSignal.any([over.signal, done.signal]),
      {
        opened() {
          isOpen = true;
          // The stream itself shows when the cloud is out of reach.
          looking = look().catch(() => undefined);
        },
        heard({ event, data }) {
          heard.brought = true;
          if (event === RUN_STREAM_END_EVENT) {
            heard.ended = true;
            done.abort();
          }
          if (event !== RUN_STREAM_ENGINE_EVENT) return;
          const told = parseJson(data);
          const read = told.ok && safeReadAnswer(RunStreamEvent, told.value);
          if (read && read.success) events.emit(read.data);
        },
      },
    );
  } catch (error) {
    const wasEnded = over.signal.aborted || done.signal.aborted;
    // A connection that breaks is opened anew, and one that cannot be opened says why.
    if (!wasEnded && !(isOpen && cloudFailureKind(error) !== 'signed_out')) throw error;
  }
  if (over.signal.aborted) heard.ended = true;
  await looking;
  return heard;
}
