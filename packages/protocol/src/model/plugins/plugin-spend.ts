// What plugins spend on AI, month by month.
import { record, z } from '../../util/schema.ts';
import { AiFunding } from '../vocabulary.ts';

const Usd = z.number().min(0);

export const PluginSpendCall = record({
  at: z.string().min(1),
  modelRef: z.string().min(1),
  costUsd: Usd,
  funding: AiFunding,
  invocationId: z.string().min(1).optional(),
});
export type PluginSpendCall = z.infer<typeof PluginSpendCall>;

export const PluginSpendMonthEntry = record({
  /** The total cost of the calls that the account's allowance paid. */
  allowanceUsd: Usd,
  calls: z.array(PluginSpendCall).default([]),
});
export type PluginSpendMonthEntry = z.infer<typeof PluginSpendMonthEntry>;

export const PluginSpendLedgerFile = record({
  formatVersion: z.literal(3),
  /** By month ("2026-01") and plugin folder. */
  months: z.record(z.string(), z.record(z.string(), PluginSpendMonthEntry)).default({}),
});
export type PluginSpendLedgerFile = z.infer<typeof PluginSpendLedgerFile>;

/** This month's allowance spend of a plugin and its cap. */
export const PluginSpendSummary = record({ spentUsd: Usd, capUsd: Usd, capIsDefault: z.boolean() });
export type PluginSpendSummary = z.infer<typeof PluginSpendSummary>;
