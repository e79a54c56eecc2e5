import type { AccountState } from '@corvelane/shared/bridge/account';
import type { ShellAccount } from './open-account.ts';

/**
 * Tells with each new state of the account whether the person before has gone. What this device keeps for them is nothing
 * for whoever comes next.
 */
export function followPerson({
  user,
  signedIn,
}: Pick<ShellAccount, 'user' | 'signedIn'>): (state: AccountState) => boolean {
  let last = user()?.id;
  return ({ user: now }) => {
    const isOther = now !== null && last !== undefined && now.id !== last;
    last = now?.id;
    return !signedIn() || isOther;
  };
}
