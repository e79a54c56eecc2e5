/*
 * Compares what a plugin has spent this month with its cap, which comes from the workspace
 * settings or else from a default. A check answers null while there is room, and otherwise the two
 * amounts that explain the refusal.
 */
import type { PluginSpendSummary } from '@corvelane/protocol/model/plugins/plugin-spend';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { PluginAi } from '@corvelane/plugin-host/bridge/neighbours';
import { loadSettings } from '../../workspace/settings.ts';
import type { SpendLedger } from './spend-ledger.ts';

const DEFAULT_PLUGIN_MONTHLY_BUDGET_USD = 5;

export async function spendSummary(root: string, ledger: SpendLedger, pluginId: string): Promise<PluginSpendSummary> {
  // A cap of 0 is a cap like any other and refuses even the first call, as only a missing entry
  // falls back to the default.
  const cap = ownEntry((await loadSettings(root)).plugins.monthlyBudgetUsd, pluginId);
  const spentUsd = await ledger.monthAllowanceUsd(pluginId);
  return { spentUsd, capUsd: cap ?? DEFAULT_PLUGIN_MONTHLY_BUDGET_USD, capIsDefault: cap === undefined };
}

/** Holds a plugin to its monthly cap, which counts what the account pays. */
export const pluginBudget = (root: string, ledger: SpendLedger): Pick<PluginAi, 'check' | 'record'> => ({
  async check(pluginId, pendingUsd, funding) {
    if (funding !== 'allowance') return null;
    const { spentUsd: recorded, capUsd } = await spendSummary(root, ledger, pluginId);
    const spentUsd = recorded + pendingUsd;
    // Reaching the cap is enough: with a cap of 2 and 1.5 recorded, 0.4 more passes and 0.5 does
    // not.
    return spentUsd >= capUsd ? { capUsd, spentUsd } : null;
  },
  record: (pluginId, calls) => ledger.record(pluginId, calls),
});
