import type { AccountLink } from './account-link.ts';
import { withEntry } from './patches.ts';
import type { SettingsStore } from './settings-store.ts';

/** Which models agents run on, and how much plugins may spend on them. */
export function spendingSettings({ values, change }: SettingsStore, account: AccountLink) {
  return {
    setDefaultModel: (defaultModel: string): void =>
      change({ ai: { defaultModel } }, { synced: { aiDefaultModel: defaultModel } }),
    setProviderEnabled: (provider: string, on: boolean): void => {
      const others = values.disabledProviders().filter((id) => id !== provider);
      const disabledProviders = on ? others : [...others, provider];
      change({ ai: { disabledProviders } }, { synced: { aiDisabledProviders: disabledProviders } });
    },
    /** Null offers the provider's default models again. */
    setProviderModels: (provider: string, models: readonly string[] | null): void => {
      const offered = models && [...models];
      const enabledModels = withEntry(values.enabledModels(), provider, offered);
      change({ ai: { enabledModels } }, { synced: { aiModels: { [provider]: offered } } });
    },
    /** In US dollars; null is the default cap. */
    setPluginMonthlyBudget: (plugin: string, budget: number | null): void => {
      const monthlyBudgetUsd = withEntry(values.pluginMonthlyBudgets(), plugin, budget);
      const id = account.workspaceId();
      change({ plugins: { monthlyBudgetUsd } }, { synced: id ? { pluginCaps: { [id]: monthlyBudgetUsd } } : {} });
    },
  };
}
