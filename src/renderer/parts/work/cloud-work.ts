import { InjectionToken } from '@angular/core';
import type { Persona, Registration, RegistrationPauseReason } from '@corvelane/protocol';

/** Work that is to run in the cloud, with what the person is asked about it. */
export interface CloudWork {
  subject: { kind: Registration['kind']; subjectId: string };
  name: string;
  persona: Persona | null;
}

/** Whoever starts work in the cloud provides it: it states the terms, and registers the work if the person agrees. */
export const APPROVE_CLOUD_WORK = new InjectionToken<((work: CloudWork) => Promise<unknown>) | null>(
  'approve cloud work',
  { factory: () => null },
);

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
