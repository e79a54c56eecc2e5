/*
 * Collects the ids of configured providers and signed-in agents, and derives from them whether a
 * model can be reached. The id lists change only on a refresh, while the connected flags also
 * follow `disabledProviders`, so switching a provider off takes effect without a new read.
 */
import { computed, type Signal, signal } from '@angular/core';
import type { ExternalAgentCard } from '@corvelane/protocol';
import type { Bridge } from '../bridge.ts';

interface ProviderEngine {
  ready: () => boolean;
  externalState: () => Promise<readonly ExternalAgentCard[]>;
}

/** Which ways to reach a model the person has: keys of their own, the account, or a subscription of a vendor. */
export function providerCheck(
  bridge: Pick<Bridge, 'providerState'>,
  engine: ProviderEngine,
  disabledProviders: Signal<readonly string[]>,
) {
  const keyedProviders = signal<string[]>([]);
  const fundedAccounts = signal<string[]>([]);
  const signedInAgents = signal<string[]>([]);
  const providerChecked = signal(false);
  // One id that is not disabled is enough; an empty list gives false.
  const anyIsOn = (ids: Signal<string[]>) => computed(() => ids().some((id) => !disabledProviders().includes(id)));
  const keyConnected = anyIsOn(keyedProviders);
  const corvelaneAiConnected = anyIsOn(fundedAccounts);
  const planConnected = anyIsOn(signedInAgents);

  async function readProfiles(): Promise<void> {
    const configured = (await bridge.providerState()).profiles.filter((profile) => profile.configured);
    keyedProviders.set(configured.filter(({ account }) => !account).map(({ id }) => id));
    fundedAccounts.set(configured.filter(({ account }) => account).map(({ id }) => id));
  }
  async function readPlans(): Promise<void> {
    const agents = await engine.externalState();
    signedInAgents.set(agents.filter(({ installed, signedIn }) => installed && signedIn).map(({ id }) => id));
  }

  return {
    keyedProviders: keyedProviders.asReadonly(),
    fundedAccounts: fundedAccounts.asReadonly(),
    signedInAgents: signedInAgents.asReadonly(),
    keyConnected,
    corvelaneAiConnected,
    planConnected,
    providerConfigured: computed(() => keyConnected() || corvelaneAiConnected() || planConnected()),
    /** False until the first check that could ask the engine too. */
    providerChecked: providerChecked.asReadonly(),
    refreshProviderConfigured: async (): Promise<void> => {
      // Read once, before anything is awaited: an engine that becomes ready during the check was
      // not asked for its agents, so that check must not count as complete.
      const engineReady = engine.ready();
      const keepingTheOld = (what: string) => (error: unknown) => console.warn(`${what} could not be read`, error);
      // Each read catches its own failure, so one cannot stop the other. A list is set only after
      // its answer arrived, so a failed read leaves the earlier ids in place.
      await Promise.all([
        readProfiles().catch(keepingTheOld('the provider state')),
        engineReady && readPlans().catch(keepingTheOld('the plan agents')),
      ]);
      if (engineReady) providerChecked.set(true);
    },
  };
}
