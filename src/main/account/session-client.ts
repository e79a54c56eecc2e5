import { createHash, randomBytes } from 'node:crypto';
import { credentialHeaders, type DeviceCredential } from '@corvelane/protocol/model/cloud/cloud-requests';
import { record, z } from '@corvelane/protocol/util/schema';
import { textField } from '@corvelane/protocol/util/objects';
import { ACCOUNT_UNREACHABLE_SENTENCE, type AccountUser, type ProfileChange } from '@corvelane/shared/bridge/account';
import type { CloudEndpoints } from '../start/cloud-endpoints.ts';
import type { AccountStorage } from './account-storage.ts';

const COOKIE = 'corvelane.account.cookie';
const SIGN_IN = 'corvelane.account.sign-in';
const LAST_USER = 'corvelane.account.last-user';
/** Long enough to make an account first, with a mail to wait for. */
const SIGN_IN_MS = 60 * 60_000;
const PATIENCE_MS = 20_000;
const GOODBYE_MS = 5_000;
const PROBE_MS = 5_000;

const User = record({ id: z.string().min(1), email: z.string(), name: z.string(), role: z.string() });
const Session = record({ user: User, session: record({ deviceName: z.string().nullish() }) }).nullable();
/** A sign-in that this device has sent to the browser. Nobody else knows its state and verifier. */
const SignIn = record({ state: z.string(), verifier: z.string(), until: z.number() });

type DeviceSessionCredential = Required<DeviceCredential>;
interface Asked {
  credential?: DeviceSessionCredential | null;
  body?: object;
  patience?: number | undefined;
}

export interface FoundSession {
  user: AccountUser;
  deviceName: string | null;
}

export interface SessionClientOptions {
  endpoints: CloudEndpoints;
  appVersion: string;
  storage: AccountStorage;
  openBrowser: (address: string) => Promise<boolean>;
}

/** Signs this device in to the account and out of it, and keeps the session. */
export type SessionClient = ReturnType<typeof sessionClient>;
export function sessionClient({ endpoints, appVersion, storage, openBrowser }: SessionClientOptions) {
  const { api, site, scheme } = endpoints;
  const cookie = (): string => storage.read(COOKIE, z.string()) ?? '';
  const session = (): DeviceSessionCredential | null => (cookie() ? { api, cookie: cookie(), appVersion } : null);
  /** Counts sign-ins and sign-outs: an answer to an older session says nothing about the one that took its place. */
  let sessions = 0;

  function send(method: string, path: string, { credential = null, body, patience = PATIENCE_MS }: Asked) {
    return fetch(`${api}/api/auth/${path}`, {
      method,
      headers: {
        ...(credential && credentialHeaders(credential)),
        ...(body && { 'content-type': 'application/json' }),
      },
      ...(body && { body: JSON.stringify(body) }),
      redirect: 'manual',
      signal: AbortSignal.timeout(patience),
    });
  }

  async function ask(method: string, path: string, more: Asked = {}): Promise<Response> {
    const asked = sessions;
    const answer = await send(method, path, { credential: session(), ...more });
    const [renewed] = answer.headers.getSetCookie();
    if (renewed !== undefined && asked === sessions) storage.write(COOKIE, cookieIn(renewed));
    return answer;
  }

  /** Null when the cloud knows no session of this device. */
  async function getSession(patience?: number): Promise<FoundSession | null> {
    const asked = sessions;
    const answer = await ask('GET', 'session', { patience });
    if (asked !== sessions) return cookie() ? getSession(patience) : null;
    const found = answer.status === 401 ? null : Session.parse(await bodyOf(answer));
    return found && { user: found.user, deviceName: found.session.deviceName ?? null };
  }

  return {
    session,
    hasCredential: (): boolean => cookie() !== '',
    getSession,

    /** How it ends comes back as a link. Fails when there is nobody to sign in to, of which the browser says less. */
    async openSignIn(): Promise<void> {
      await getSession(PROBE_MS).catch((cause: unknown) => {
        throw new Error(ACCOUNT_UNREACHABLE_SENTENCE, { cause });
      });
      const pending = storage.read(SIGN_IN, SignIn);
      // Whichever of the pages that were opened is finished counts.
      const { state, verifier } = isFresh(pending) ? pending : { state: secret(), verifier: secret() };
      storage.write(SIGN_IN, { state, verifier, until: Date.now() + SIGN_IN_MS });
      const challenge = createHash('sha256').update(verifier).digest('base64url');
      const query = new URLSearchParams({ scheme, state, challenge }).toString();
      if (!(await openBrowser(`${site}/sign-in?${query}`)))
        throw new Error('No browser could be opened to sign in with.');
    },

    /**
     * Any page and program can open our links, so only the answer to a sign-in of this device counts, and only once.
     * False for every other link; fails when the sign-in itself did.
     */
    async finishSignIn(link: string): Promise<boolean> {
      const pending = storage.read(SIGN_IN, SignIn);
      const told = URL.parse(link)?.searchParams;
      if (!pending || told?.get('state') !== pending.state) return false;
      storage.write(SIGN_IN, null);
      const code = told.get('code');
      if (!code || !isFresh(pending)) throw new Error(told.get('error') ?? 'it took too long');
      const answer = await send('POST', 'desktop', { body: { code, verifier: pending.verifier } });
      const [given] = answer.headers.getSetCookie();
      if (!answer.ok || given === undefined) throw new Error(`the account answered ${answer.status}`);
      sessions += 1;
      storage.write(COOKIE, cookieIn(given));
      return true;
    },

    async nameDevice(deviceName: string): Promise<void> {
      await bodyOf(await ask('PATCH', 'session', { body: { deviceName } }));
    },

    /** Answers the code of a refusal, blank when it has none, or null. */
    async updateUser(change: ProfileChange): Promise<string | null> {
      const answer = await ask('PATCH', 'user', { body: change });
      const told: unknown = await answer.json().catch(() => null);
      return answer.ok ? null : (textField(told, 'code') ?? '');
    },

    /** This device forgets the session at once, whether or not the cloud hears of it. */
    async signOut(): Promise<void> {
      const told = ask('POST', 'sign-out', { patience: GOODBYE_MS });
      sessions += 1;
      storage.write(COOKIE, null);
      await told;
    },

    readLastUser: (): AccountUser | null => storage.read(LAST_USER, User) ?? null,
    writeLastUser: (user: AccountUser | null): void => storage.write(LAST_USER, user),
  };
}

const isFresh = (signIn: z.infer<typeof SignIn> | undefined): signIn is z.infer<typeof SignIn> =>
  signIn !== undefined && signIn.until > Date.now();

const secret = (): string => randomBytes(32).toString('base64url');

/** What later requests send back; null when the account takes the cookie away. */
function cookieIn(set: string): string | null {
  const [pair = ''] = set.split(';', 1);
  return pair.endsWith('=') || /;\s*max-age=0\s*(?:;|$)/i.test(set) ? null : pair;
}

async function bodyOf(answer: Response): Promise<unknown> {
  if (!answer.ok) throw new Error(`the account answered ${answer.status}`);
  return answer.json();
}
