/*
 * Keeps a monthly total and a list of recent calls for each plugin, in one JSON file of the
 * workspace. The total is stored by itself because the list is cut short, and a sum over the list
 * would forget the calls that were dropped. Reads go to the store each time, and a record is built
 * inside the store's update from the months handed to it. A file of the second version is upgraded
 * first.
 */
import { monthKey } from '@corvelane/protocol/model/agents/costs';
import {
  PluginSpendLedgerFile,
  type PluginSpendCall,
  type PluginSpendMonthEntry,
} from '@corvelane/protocol/model/plugins/plugin-spend';
import { ownEntry, type z } from '@corvelane/protocol/util/schema';
import { versionedJsonStore } from '@corvelane/storage';
import { appFolder } from '../../workspace/app-folder.ts';

const MONTHS_KEPT = 12;
const CALLS_KEPT = 500;

type Ledger = z.infer<typeof PluginSpendLedgerFile>;
type Months = Ledger['months'];

export interface SpendLedger {
  /** What the account paid for the plugin in this month. */
  monthAllowanceUsd(pluginId: string): Promise<number>;
  /** Of one command, view or delivery, whoever paid. */
  invocationCostUsd(pluginId: string, invocationId: string): Promise<number>;
  record(pluginId: string, calls: readonly Omit<PluginSpendCall, 'at'>[]): Promise<void>;
}

/** What the plugins of a workspace spend on models, month by month. */
export function spendLedger(root: string): SpendLedger {
  const store = versionedJsonStore({
    filePath: appFolder(root, 'plugin-spend.json'),
    schema: PluginSpendLedgerFile,
    format: { key: 'formatVersion', version: 3, upgrades: { 2: fromVersion2 } },
    fresh: (): Ledger => ({ formatVersion: 3, months: {} }),
  });
  // A month or plugin without an entry reads as nothing spent, and asking stores nothing. Only own
  // entries count, so an id like "constructor" does not find what objects inherit.
  const entryOf = (months: Months, month: string, pluginId: string): PluginSpendMonthEntry =>
    ownEntry(ownEntry(months, month) ?? {}, pluginId) ?? { allowanceUsd: 0, calls: [] };

  return {
    async monthAllowanceUsd(pluginId) {
      const { months } = await store.read();
      return entryOf(months, monthKey(new Date()), pluginId).allowanceUsd;
    },
    async invocationCostUsd(pluginId, invocationId) {
      const { months } = await store.read();
      // One invocation may run past the end of a month, so all kept months are searched. Calls
      // that were cut from the list are missing from this sum.
      const calls = Object.keys(months).flatMap((month) => entryOf(months, month, pluginId).calls);
      return sum(calls.filter((call) => call.invocationId === invocationId));
    },
    async record(pluginId, given) {
      // One time for the whole batch, which also picks the month below, so an update that runs
      // after midnight still books to the month in which the calls were reported.
      const at = new Date().toISOString();
      // A single NaN would turn the total into NaN, which is never at or above a cap, and a
      // negative cost would win back budget.
      const calls = given
        .filter(({ costUsd }) => Number.isFinite(costUsd) && costUsd >= 0)
        .map((call): PluginSpendCall => ({ at, ...call }));
      if (calls.length === 0) return;
      await store.update(({ months }) => {
        const month = monthKey(new Date(at));
        const before = entryOf(months, month, pluginId);
        // Calls paid in another way are listed but leave the total alone: 1.5 from the allowance
        // and 9 from elsewhere raise it by 1.5.
        const entry = {
          allowanceUsd: before.allowanceUsd + sum(calls.filter(({ funding }) => funding === 'allowance')),
          calls: [...before.calls, ...calls].slice(-CALLS_KEPT),
        };
        // Copies the other months and the other plugins of this month, which would be lost from
        // the file otherwise.
        const changed = { ...months, [month]: { ...months[month], [pluginId]: entry } };
        return { write: { formatVersion: 3, months: recent(changed, month) }, result: undefined };
      });
    },
  };
}

const sum = (calls: readonly { readonly costUsd: number }[]): number =>
  calls.reduce((total, { costUsd }) => total + costUsd, 0);

/** Later months are kept too: a clock that was set back must not wipe out what was spent. */
function recent(months: Months, current: string): Months {
  // Keys like "2026-03" have the year first and a padded month, so comparing them as text follows
  // the calendar.
  const past = Object.keys(months).filter((month) => month <= current);
  // The current month is one of the twelve. Thirteen past months give up the oldest one, and
  // twelve or fewer give up none.
  const old = new Set(past.toSorted().slice(0, -MONTHS_KEPT));
  return Object.fromEntries(Object.entries(months).filter(([month]) => !old.has(month)));
}

type Version2 = Record<string, Record<string, { spentUsd: number; calls?: readonly object[] }>>;

/** Then the account paid for all calls. */
function fromVersion2({ months = {} }: { months?: Version2 }): Record<string, unknown> {
  // An entry with 1.25 spent becomes an allowance of 1.25, and each of its calls is marked as paid
  // from the allowance. Entries without a list of calls get an empty one.
  const upgraded = Object.entries(months).map(([month, plugins]) => [
    month,
    Object.fromEntries(
      Object.entries(plugins).map(([pluginId, { spentUsd, calls = [] }]) => [
        pluginId,
        { allowanceUsd: spentUsd, calls: calls.map((call) => ({ ...call, funding: 'allowance' })) },
      ]),
    ),
  ]);
  return { months: Object.fromEntries(upgraded) };
}
