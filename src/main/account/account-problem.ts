/*
 * Turns a failed account request into one sentence for the person. Four kinds of failure have
 * fixed wording, and what is left falls back on the cloud's own detail, then on the reason in
 * words.
 */
import { CloudRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import { reasonInWords } from '@corvelane/protocol/util/system-reason';
import { cloudFailureKind } from '@corvelane/storage/cloud/failures';
import { ACCOUNT_UNREACHABLE_SENTENCE } from '@corvelane/shared/bridge/account';

const SIGN_IN_AGAIN = 'Sign in to Corvelane again.';
const TRY_LATER = 'Corvelane ran into a problem. Try again in a moment.';
const UPDATE = 'This version of the app does not understand Corvelane any more. Update the app.';

/** Why the account did not do as it was asked. */
export function accountProblem(error: unknown): string {
  const kind = cloudFailureKind(error);
  if (kind === 'signed_out') return SIGN_IN_AGAIN;
  if (kind === 'server_error') return TRY_LATER;
  if (kind === 'unreachable') return ACCOUNT_UNREACHABLE_SENTENCE;
  if (kind === 'incompatible') return UPDATE;
  // The detail counts only on a CloudRefused and only if it is not empty; otherwise the || moves
  // on to the general wording.
  return (error instanceof CloudRefused && error.detail) || reasonInWords(error);
}
