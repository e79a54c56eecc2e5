import { Mutex } from '@corvelane/protocol/util/mutex';
import { CvlError } from '@corvelane/protocol/model/plugins/plugin-errors';

const PLUGIN_AI_CALLS_PER_MINUTE = 30;
const PLUGIN_AI_RATE_WINDOW_MS = 60_000;

/** What one plugin has asked of the models since the workspace was opened. */
export class PluginAiUse {
  /** One call at a time, so that each sees what the others cost. */
  readonly gate = new Mutex();
  /** Paid by the account and not in the ledger yet. */
  unrecordedUsd = 0;
  #starts: number[] = [];

  /** Counts a call, whether it then succeeds or not. */
  takeTurn(): void {
    const now = Date.now();
    this.#starts = this.#starts.filter((start) => now - start < PLUGIN_AI_RATE_WINDOW_MS);
    if (this.#starts.length >= PLUGIN_AI_CALLS_PER_MINUTE)
      throw new CvlError(
        `cvl.ai.prompt is limited to ${PLUGIN_AI_CALLS_PER_MINUTE} model calls per minute for this plugin`,
        'budget-exceeded',
      );
    this.#starts.push(now);
  }
}
