import { signal } from '@angular/core';
import type { Checkpoint, CheckpointDecisionRefused, EngineClient } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { oneAtATime, shownInOrder } from '../connection/reads.ts';
import type { Person } from '../person.ts';
import type { Toasts } from '../toasts.ts';
import { decisionRefusedSentence } from '../refusal-sentences.ts';
import type { PathNotices } from './path-notices.ts';

/** What changed, what agents propose to change, and the person's word on it. */
export function history(
  client: EngineClient,
  { actor }: Person,
  { reportLinksLeftBehind }: PathNotices,
  toast: Toasts,
) {
  const pending = signal<Checkpoint[]>([]);
  const historyVersion = signal(0);
  const noteHistoryChanged = (): void => historyVersion.update((version) => version + 1);

  const refreshPending = shownInOrder(
    () => client['checkpoint.list']({ status: 'pending' }),
    ({ checkpoints }) => pending.set(checkpoints),
  );
  const rereadPending = oneAtATime('Reading the proposals', refreshPending);
  const checkpointChanged = (): void => {
    rereadPending();
    noteHistoryChanged();
  };

  function reportDecisionRefused(refused?: CheckpointDecisionRefused): void {
    if (refused) toast.info(decisionRefusedSentence(refused));
  }
  async function applyCheckpoint(id: string): Promise<void> {
    const { failedPages, refused } = await client['checkpoint.apply']({ id });
    reportLinksLeftBehind(failedPages);
    reportDecisionRefused(refused);
  }

  return {
    offers: {
      /** Proposals that wait for review. */
      pending: pending.asReadonly(),
      /** Screens of the history read again when it moves. */
      historyVersion: historyVersion.asReadonly(),
      writesPendingIn: (threadId: string): boolean => pending().some((checkpoint) => checkpoint.threadId === threadId),

      historyOf: async (path: string) => (await client['checkpoint.gists']({ path })).gists,
      checkpoint: async (id: string) => (await client['checkpoint.get']({ id })).checkpoint,
      /** Of each text, only so much that it can be told what it is. */
      activity: async (limit = 30) => (await client['activity.list']({ limit, textsUpTo: 100 })).checkpoints,
      pruneHistory: async (days: number): Promise<number> => {
        const { removed } = await client['checkpoint.prune']({ olderThanDays: days });
        noteHistoryChanged();
        return removed;
      },
      restoreCheckpoint: async (id: string): Promise<void> => {
        reportLinksLeftBehind((await client['checkpoint.restore']({ id, actor: actor() })).failedPages);
      },
      previewCheckpoint: (id: string) => client['checkpoint.preview']({ id }),
      /** Takes this change alone back. */
      undoCheckpoint: async (id: string): Promise<void> => {
        await client['checkpoint.undo']({ id, actor: actor() });
      },
      applyCheckpoint,
      applyCheckpoints: async (ids: readonly string[]): Promise<void> => {
        for (const id of ids) await applyCheckpoint(id);
      },
      rejectCheckpoint: async (id: string): Promise<void> => {
        reportDecisionRefused((await client['checkpoint.reject']({ id })).refused);
      },
      reportCanvasRenderFailure: async (id: string, error: string): Promise<void> => {
        await client['checkpoint.renderFailed']({ id, error });
      },
    },
    hears: {
      'checkpoint.created': checkpointChanged,
      'checkpoint.updated': checkpointChanged,
      'checkpoint.overruled': () => toast.info('A change you rejected was applied on another device.'),
    },
    first: [refreshPending],
  } satisfies Concern<object>;
}
