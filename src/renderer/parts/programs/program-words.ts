// What is said of an agent program, its state and its failures.
import type { ExternalAgentCard, RunErrorKind } from '@corvelane/protocol';
import { errorCode, type RefusalCode } from '@corvelane/protocol/ipc/rpc-error';
import { EXTERNAL_AGENT_LABELS, type ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { ownEntry } from '@corvelane/protocol/util/schema';
import { errorSentence } from '../../app/failure-sentences.ts';
import { counted } from '../../ui/format/counted.ts';

const UNRESPONSIVE = 'The program did not answer. Try again, or remove it and install it fresh.';

const EXTERNAL_REFUSAL_SENTENCES: Readonly<Partial<Record<RefusalCode, string>>> = {
  download_mismatch: 'The download did not match what Corvelane expected, so nothing was installed. Try again.',
  download_failed: 'The download failed. Check your connection and try again.',
  unpack_failed: 'The downloaded program could not be unpacked.',
  agent_missing: 'The program is not installed any more. Install it again.',
  sign_in_running: 'A sign-in is already running for this agent.',
  pty_unavailable: "Corvelane cannot start the vendor's sign-in on this computer. Sign in with a code instead.",
  sign_in_method_unsupported: 'This program has no code-based sign-in.',
  agent_unresponsive: UNRESPONSIVE,
  registry_unreachable: 'Corvelane could not reach the package registry. Check your connection and try again.',
  no_supported_build:
    'No version of this program works with this version of Corvelane. Update Corvelane and try again.',
  registry_pin_not_exact:
    'The vendor did not name one exact version, so Corvelane stopped the download. Try again later.',
  registry_tarball_origin:
    'The download came from an unexpected place, so Corvelane stopped it. Nothing was installed.',
};

export const externalErrorSentence = (failure: unknown): string =>
  ownEntry(EXTERNAL_REFUSAL_SENTENCES, errorCode(failure) ?? '') ?? errorSentence(failure);

export function programCopy(id: ExternalAgentId) {
  const { agent, vendor, program, plan } = EXTERNAL_AGENT_LABELS[id];
  return {
    label: agent,
    sentence: `Runs ${vendor}'s ${program} on your ${plan} plan`,
    notice: `This runs on your ${plan} plan. ${vendor} sets the limits and can change the terms.`,
  };
}

export const megabytes = (bytes: number): string => `${Math.round(bytes / 1_000_000)} MB`;

export const installLabel = ({ downloadBytes }: ExternalAgentCard): string =>
  downloadBytes === undefined ? 'Install' : `Install · ${megabytes(downloadBytes)} download`;

export const updateLabel = ({ version, tarballBytes }: NonNullable<ExternalAgentCard['update']>): string =>
  `Update to ${version}${tarballBytes === undefined ? '' : ` · ${megabytes(tarballBytes)}`}`;

/** Vendors name their plans as they stand in their code, such as "max". */
export const planName = (plan: string): string => plan.charAt(0).toUpperCase() + plan.slice(1);

export function statusLine({ installed, signedIn, account, plan, lastTest }: ExternalAgentCard): string {
  return [
    installed && `Installed ${installed.programVersion ?? installed.version}`,
    installed?.source === 'installed' && 'the copy already on this computer',
    signedIn && account && `Signed in as ${account}`,
    signedIn && plan && `${planName(plan)} plan`,
    lastTest && (lastTest.ok ? 'Last test answered' : 'Last test failed'),
  ]
    .filter(Boolean)
    .join(' · ');
}

interface Checked {
  readonly ok: boolean;
  readonly message?: string | undefined;
  readonly errorKind?: RunErrorKind | undefined;
}

const failedText = ({ message, errorKind }: Checked): string =>
  (message || UNRESPONSIVE) + (errorKind === 'auth_missing' ? ' Sign in again.' : '');

export const testVerdictText = (verdict: Checked): string =>
  verdict.ok ? `Answered: ${verdict.message}` : failedText(verdict);

export function probeVerdictText(verdict: Checked & { readonly models: readonly unknown[] }): string {
  if (!verdict.ok) return failedText(verdict);
  const count = verdict.models.length;
  return count === 0 ? 'The program named no models.' : `Found ${counted(count, 'model')}.`;
}
