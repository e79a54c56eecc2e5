/*
 * Combines the workspace's services, its settings and one request into the set of values that a
 * run is started with. Skills, connectors, the registry and the external agents are asked for once
 * per call, so each turn gets the answers of its own start. The list of approved hosts is the part
 * that still moves: the returned callback and the turn hold the same array, which is refilled when
 * a host is approved midway.
 */
import type { Persona, WorkspaceSettingsFile } from '@corvelane/protocol';
import type { ConnectorSetup } from '../connectors/connector-setup.ts';
import type { TurnRequest, TurnServices } from '../runtime/turn/turn-params.ts';
import type { OrchestratorServices } from './services.ts';

/** Gathers what a turn needs beside what was asked of it. */
export async function turnServices(
  services: OrchestratorServices,
  { persona, prompt, trigger = 'chat' }: Pick<TurnRequest, 'persona' | 'prompt' | 'trigger'>,
  { ai }: Pick<WorkspaceSettingsFile, 'ai'>,
  connectorMode: 'read' | undefined,
): Promise<Omit<TurnServices, 'signal' | 'onEvent'>> {
  const { client: engine, store, dispatch, followUps, pluginSandbox, readUrlFetch } = services;
  const availableSkills = await services.skills();
  const connectors = await connectorsOf(services, persona, connectorMode);
  const externalAgents = services.externalAgents();
  const approvalSecret = services.approvalSecret();
  const cloudWorkspaceId = services.cloudWorkspaceId();
  // A copy, because approve() later rewrites this array in place and the settings object must not
  // change with it.
  const approvedDomains = [...ai.approvedDomains];
  // Optional values are spread in only when there is one, so their keys are absent rather than
  // null. The budget is compared with undefined instead, so that a budget of 0 still reaches the
  // turn.
  return {
    engine,
    store,
    registry: services.registry(),
    dispatch,
    availableSkills,
    skills: services.skillsForRun(persona, prompt, availableSkills),
    // In a prompt that nobody typed, a slash is a slash.
    ...(trigger === 'chat' && { invokedSkillKeys: services.invokedSkillKeys(prompt, availableSkills) }),
    approvedDomains,
    onApproveDomain: (domain) => approve(services, approvedDomains, domain),
    ...(ai.defaultModel && { workspaceModelRef: ai.defaultModel }),
    ...(persona.monthlyBudgetUsd !== undefined && { monthBudgetUsd: persona.monthlyBudgetUsd }),
    ...(connectors && { connectors }),
    ...(followUps && { followUps }),
    ...(externalAgents && { externalAgents }),
    ...(pluginSandbox && { pluginSandbox }),
    ...(readUrlFetch && { readUrlFetch }),
    ...(approvalSecret && { approvalSecret }),
    ...(cloudWorkspaceId && { cloudWorkspaceId }),
  };
}

async function connectorsOf(
  { connectorsFor }: OrchestratorServices,
  persona: Persona,
  mode: 'read' | undefined,
): Promise<ConnectorSetup | null> {
  const setup = await connectorsFor(persona);
  // A mode replaces that of each grant, on copies, so the setup that connectorsFor answered stays
  // as it was. Without a mode, or with a null setup, the answer passes through untouched.
  return setup && mode ? { ...setup, grants: setup.grants.map((grant) => ({ ...grant, mode })) } : setup;
}

/** The turn's own list changes in place, so that the running turn has the new host at once. */
async function approve(
  { approveDomain, client, events }: OrchestratorServices,
  ofTurn: string[],
  domain: string,
): Promise<void> {
  // Read before the approval, since the filter below needs the earlier list: with a.example
  // approved before and a.example and b.example after, only b.example is announced.
  const { settings } = await client['settings.get']({});
  const approved = await approveDomain(domain);
  for (const added of approved.filter((host) => !settings.ai.approvedDomains.includes(host))) {
    events.emit({ type: 'domain.approved', domain: added });
  }
  ofTurn.splice(0, ofTurn.length, ...approved);
}
