import type { Persona, Registration, RegistrationPauseReason, RegistrationTerms, Skill } from '@corvelane/protocol';
import { CLOUD_KEY_PROVIDER_NAMES } from '@corvelane/protocol/model/cloud/cloud-runs';
import { EXTERNAL_AGENT_LABELS, externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';
import { GATEWAY_PROVIDER_ID, parseModelRef } from '@corvelane/protocol/model/agents/models';
import type { ChatConnectorRow } from '../chat/composer/chat-sources.ts';

type Reason = Exclude<RegistrationPauseReason, 'person'>;

const NOTES: Readonly<Record<Reason, (agent: string, connector: string) => string>> = {
  key_changed: () => 'Paused: the key it was approved on changed.',
  agent_moved: (agent) =>
    `Paused: ${agent} is now a personal agent, which teammates cannot see. Choose the agent for this task again, then approve again.`,
  access_lost: () => 'Paused: you no longer have edit access here.',
  key_refused: () => 'Paused: the provider refused your key.',
  connection_changed: (_, connector) =>
    `Paused: ${connector} was signed in again. Approve again to run on the new sign-in.`,
  connection_lost: (_, connector) =>
    `Paused: ${connector} is disconnected or needs reconnecting. Reconnect it, then approve again.`,
};

/** Why the cloud let the work rest; nothing when the person did. */
export function pauseNote(
  { status, pauseReason }: Pick<Registration, 'status' | 'pauseReason'>,
  agentName: string,
  connectorName = 'a connector it was approved with',
): string | null {
  if (status !== 'paused' || pauseReason === null || pauseReason === 'person') return null;
  return NOTES[pauseReason](agentName, connectorName);
}

/** When the work is next due, wherever it runs. */
export function nextDueAt(registration: Registration | null, onThisDevice: string | null): string | null {
  if (!registration || registration.status === 'ended') return onThisDevice;
  if (registration.status === 'paused') return null;
  return registration.scheduler === 'cloud' ? registration.nextFiringAt : onThisDevice;
}

export interface AgentSources {
  /** Empty for none. */
  model: { ref: string; label: string };
  connectors: readonly Pick<ChatConnectorRow, 'name' | 'deviceOnly'>[];
  skills: readonly Pick<Skill, 'key' | 'name' | 'pluginId'>[];
  /** Providers for which the account holds a key. */
  providers: readonly string[];
}

/** What the agent would lack in the cloud, a sentence each. */
export function cloudGaps(agent: Pick<Persona, 'name' | 'skills'>, sources: AgentSources): string[] {
  const { model, connectors, skills, providers } = sources;
  const provider = parseModelRef(model.ref)?.providerId ?? '';
  const runsThere = !model.ref || provider === GATEWAY_PROVIDER_ID || providers.includes(provider);
  const where = externalAgentOf(model.ref) ? 'is an external agent' : 'runs through a key';
  const ownSkills = skills.filter(({ key, pluginId }) => pluginId && agent.skills?.includes(key));
  return [
    ...(runsThere
      ? []
      : [`${model.label} ${where} on this device. In the cloud, ${agent.name} uses Corvelane AI's Auto model.`]),
    ...connectors.filter(({ deviceOnly }) => deviceOnly).map(({ name }) => `${name} works on this device only.`),
    ...ownSkills.map(({ name }) => `The ${name} skill comes from a plugin and works on this device only.`),
  ];
}

/** Why work on this model can never run in the cloud. */
export function deviceOnlySentence(modelRef: string): string | null {
  const program = externalAgentOf(modelRef);
  return program && `Agents on a ${EXTERNAL_AGENT_LABELS[program].plan} subscription only run on this device.`;
}

/** What the person agrees to: who pays, what may be read and written, and whether anybody looks at the changes. */
export function termsLines(terms: readonly RegistrationTerms[]): string[] {
  const [first] = terms;
  const provider = terms.every((other) => other.provider === first?.provider) ? first?.provider : null;
  const trusted = terms.length === 1 ? first!.agentTrusted : null;
  return [
    provider ? `Runs on your ${CLOUD_KEY_PROVIDER_NAMES[provider]} key.` : 'Runs on Corvelane AI.',
    'Can read and edit everything you can in this workspace.',
    ...(trusted === null
      ? []
      : [trusted ? 'Writes without asking for your review.' : 'Its changes wait for your review.']),
  ];
}
