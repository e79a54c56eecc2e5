import { ownEntry } from '@corvelane/protocol';

/** The account service did not answer. */
export const ACCOUNT_UNREACHABLE = 'UNREACHABLE';
export const ACCOUNT_UNREACHABLE_SENTENCE = 'Could not reach Corvelane. Check your connection and try again.';

const PROFILE: Readonly<Record<string, string>> = {
  INVALID_NAME: 'Enter a name of up to 100 characters.',
  INVALID_ROLE: 'Use 100 characters or fewer for your role.',
};

/** What is wrong with a name or role, if that is what was refused. */
export const profileErrorText = (code: string): string | null => ownEntry(PROFILE, code) ?? null;

export const accountErrorText = (code: string): string =>
  profileErrorText(code) ??
  (code === ACCOUNT_UNREACHABLE ? ACCOUNT_UNREACHABLE_SENTENCE : 'Could not save. Try again.');
