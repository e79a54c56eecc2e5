import { effect, signal, untracked } from '@angular/core';
import { errorCode, type SpendSummary, type SpendWindow } from '@corvelane/protocol';
import type { WorkspaceUsage } from '@corvelane/protocol/model/cloud/ai-usage';
import { turns } from '../../app/engine/connection/reads.ts';
import type { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';

/** What the cloud charged in a period; nothing at all for a folder that follows no cloud workspace. */
interface Charges {
  period: SpendWindow;
  usage: WorkspaceUsage | null;
  failure: string | null;
}

/** What was used in the chosen period. The last figures stay until the new ones are there, however fast the choice changes. */
export function usagePeriod(engine: Pick<EngineService, 'spendSummary' | 'cloudUsage'>) {
  const chosen = signal<SpendWindow>('30d');
  const summary = signal<SpendSummary | null>(null);
  const failure = signal<string | null>(null);
  const charges = signal<Charges | null>(null);
  const isReading = signal(true);
  const begin = turns();

  effect(() => {
    const period = chosen();
    untracked(() => {
      const isNewest = begin();
      void readSummary(period, isNewest);
      void readCharges(period, isNewest);
    });
  });

  async function readSummary(period: SpendWindow, isNewest: () => boolean): Promise<void> {
    isReading.set(true);
    failure.set(null);
    try {
      const answer = await engine.spendSummary(period);
      if (isNewest()) summary.set(answer);
    } catch (error) {
      if (isNewest()) failure.set(errorSentence(error));
    } finally {
      if (isNewest()) isReading.set(false);
    }
  }

  async function readCharges(period: SpendWindow, isNewest: () => boolean): Promise<void> {
    const answer = await engine.cloudUsage(period).then(
      (usage) => ({ usage, failure: null }),
      (error: unknown) => ({ usage: null, failure: chargesFailure(error) }),
    );
    if (isNewest()) charges.set({ period, ...answer });
  }

  return {
    chosen: chosen.asReadonly(),
    choose: (period: SpendWindow): void => chosen.set(period),
    summary: summary.asReadonly(),
    failure: failure.asReadonly(),
    charges: charges.asReadonly(),
    isReading: isReading.asReadonly(),
  };
}

const chargesFailure = (error: unknown): string =>
  errorCode(error) === 'permission_denied'
    ? 'This account has no access to this workspace.'
    : 'Corvelane AI usage could not be loaded.';
