import { ownEntry } from '@corvelane/protocol';
import { ACCOUNT_UNREACHABLE, ACCOUNT_UNREACHABLE_SENTENCE } from '@corvelane/shared/bridge/account';

const PROFILE: Readonly<Record<string, string>> = {
  INVALID_NAME: 'Enter a name of up to 100 characters.',
  INVALID_ROLE: 'Use 100 characters or fewer for your role.',
};

/** What is wrong with a name or role, if that is what was refused. */
const profileErrorText = (code: string): string | null => ownEntry(PROFILE, code) ?? null;

export const accountErrorText = (code: string): string =>
  profileErrorText(code) ??
  (code === ACCOUNT_UNREACHABLE ? ACCOUNT_UNREACHABLE_SENTENCE : 'Could not save. Try again.');
