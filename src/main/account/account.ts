/*
 * Holds who is signed in and reports every later change through one callback. The credential stays
 * with the client; this code asks only whether there is one. A refresh asks the service and
 * settles on a found user, the last one seen or nobody, and both a finished sign-in and a saved
 * profile end in such a refresh.
 */
import {
  ACCOUNT_UNREACHABLE,
  type AccountState,
  type AccountUser,
  type ProfileChange,
  SIGNED_OUT,
} from '@corvelane/shared/bridge/account';
import { reasonOf } from '@corvelane/storage/reason-of';
import type { FoundSession, SessionClient } from './session-client.ts';

/** Who is signed in on this device. Offline, that is still the person it last saw. */
export function createAccount(client: SessionClient, hostName: string, accountChanged: (state: AccountState) => void) {
  // This first state needs no request and is not reported, so a caller has to read it through
  // state().
  let state: AccountState = client.hasCredential() ? lastSeen() : SIGNED_OUT;
  /** What the person's other devices call this one, once the account has said so. */
  let deviceName: string | null = null;

  function lastSeen(): AccountState {
    return { user: client.readLastUser(), signInFailed: false };
  }

  /** That a sign-in did not finish stays worth knowing until somebody is signed in. */
  function nobody(): AccountState {
    return { user: null, signInFailed: state.signInFailed };
  }

  // Reports even when the new state equals the old one, so a listener that does costly work must
  // compare for itself.
  function become(next: AccountState): AccountState {
    state = next;
    accountChanged(next);
    return next;
  }

  async function refresh(): Promise<AccountState> {
    if (!client.hasCredential()) return become(nobody());
    // Three outcomes are kept apart: undefined when the request failed, null when the service
    // knows no session, and otherwise the session found. Treating undefined as null would sign
    // people out whenever they are offline.
    let found: FoundSession | null | undefined;
    try {
      found = await client.getSession();
    } catch (error) {
      console.warn(`account: it did not say who is signed in. ${reasonOf(error)}`);
    }
    // The credential may have gone while the request was under way, for instance by a sign-out.
    // Without this second check a late answer would bring the person back.
    if (!client.hasCredential()) return become(nobody());
    if (found === undefined) return become(lastSeen());
    return found ? signedIn(found) : signOut();
  }

  function signedIn(found: FoundSession): AccountState {
    client.writeLastUser(found.user);
    deviceName = found.deviceName;
    // Nobody waits for the naming, and deviceName stays null until a later refresh returns the
    // name.
    if (deviceName === null) void client.nameDevice(hostName).catch(untold('the name of this device'));
    return become({ user: found.user, signInFailed: false });
  }

  async function signOut(): Promise<AccountState> {
    // The request starts first but is awaited last, so the device shows as signed out at once. Its
    // failure is caught here and only logged.
    const told = client.signOut().catch(untold('that this device is signed out'));
    client.writeLastUser(null);
    deviceName = null;
    become(SIGNED_OUT);
    await told;
    return SIGNED_OUT;
  }

  return {
    state: (): AccountState => state,
    user: (): AccountUser | null => state.user,
    deviceName: (): string | null => deviceName,
    refresh,
    signOut,

    async openSignIn(): Promise<void> {
      if (state.signInFailed) become({ ...state, signInFailed: false });
      try {
        await client.openSignIn();
      } catch (error) {
        become({ ...state, signInFailed: true });
        throw error;
      }
    },

    async finishSignIn(link: string): Promise<AccountState> {
      try {
        const isOurs = await client.finishSignIn(link);
        if (!isOurs) console.warn('account: a sign-in link was ignored, because this device had not asked for it');
      } catch (error) {
        console.warn(`account: the sign-in started in the browser did not finish. ${reasonOf(error)}`);
        // Spreading the state keeps a person who was already signed in when a new attempt fails.
        return become({ ...state, signInFailed: true });
      }
      return refresh();
    },

    async updateProfile(
      change: ProfileChange,
    ): Promise<{ saved: true; state: AccountState } | { saved: false; code: string }> {
      // Null means saved, a text is the refusal's code, and a thrown error becomes an empty text,
      // which the next line turns into ACCOUNT_UNREACHABLE.
      const refusal = await client.updateUser(change).catch(() => '');
      if (refusal !== null) return { saved: false, code: refusal || ACCOUNT_UNREACHABLE };
      return { saved: true, state: await refresh() };
    },
  };
}

const untold =
  (what: string) =>
  (error: unknown): void =>
    console.warn(`account: it could not be told ${what}. ${reasonOf(error)}`);
