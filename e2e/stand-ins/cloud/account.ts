// Signing in on a device, and what the account says of its person.
import { createHash } from 'node:crypto';
import { DeviceName } from '@corvelane/protocol/model/vocabulary';
import { record, z } from '@corvelane/protocol/util/schema';
import { plainRoute, type PlainRoute, type Reply, type Route } from './route.ts';
import { cookieOf, sessionOf, signIn } from './sessions.ts';
import type { Cloud, Session } from './state.ts';

const FinishSignIn = record({ code: z.string(), verifier: z.string() });
const DeviceChange = record({ deviceName: DeviceName });
const ProfileChange = record({ name: z.string().optional(), role: z.string().optional() });

/** The longest name and role that the account keeps. */
const LONGEST = 100;

/**
 * Puts a field that no client knows into every object it answers, refusals included, so a client
 * that rejects unknown fields shows up. A null answer stays null, since `&&` stops before the
 * spread.
 */
const json = (answer: object | null, status = 200, headers: Record<string, string> = {}): Reply => ({
  status,
  headers: { 'content-type': 'application/json', ...headers },
  body: JSON.stringify(answer && { ...answer, addedByNewerCloud: true }),
});
const refused = (code: string, message: string): Reply => json({ code, message }, 400);

/**
 * Names the fields one by one, so the session's token stays out of the body.
 */
const known = ({ person: user, deviceName }: Session) => ({ user, session: { deviceName } });

export function accountRoutes(cloud: Cloud): Route[] {
  // Wraps the routes that need a session: without one the answer is a bare 401 and `serve` does
  // not run.
  const signedIn = (address: string, serve: (session: Session, body: unknown) => Reply): PlainRoute =>
    plainRoute(address, ({ request, body }) => {
      const session = sessionOf(cloud, request.headers.cookie);
      return session ? serve(session, body) : { status: 401 };
    });

  return [
    plainRoute('POST /api/auth/desktop', ({ body }) => {
      const { data } = FinishSignIn.safeParse(body);
      const begun = data && cloud.signIns.get(data.code);
      // The code is spent before anything is checked, so a try with a wrong verifier uses it up
      // too.
      if (data) cloud.signIns.delete(data.code);
      const challenge = data && createHash('sha256').update(data.verifier).digest('base64url');
      // An unknown code, a verifier whose hash differs from the challenge and a sign-in past its
      // time get the same answer, which doesn't tell them apart.
      if (!begun || begun.challenge !== challenge || cloud.clock.isPast(begun.until)) {
        return refused('INVALID_CODE', 'This sign-in was not begun here, or is over.');
      }
      const session = signIn(cloud, begun.person);
      return json(known(session), 200, { 'set-cookie': `${cookieOf(session)}; Path=/; HttpOnly; SameSite=Lax` });
    }),

    plainRoute('GET /api/auth/session', ({ request }) => {
      const session = sessionOf(cloud, request.headers.cookie);
      // Being signed out is an ordinary answer here: status 200 with null, where the wrapped
      // routes give 401.
      return json(session ? known(session) : null);
    }),

    signedIn('PATCH /api/auth/session', (session, body) => {
      const { data } = DeviceChange.safeParse(body);
      if (!data) return refused('INVALID_DEVICE_NAME', 'A device name has 1 to 100 characters.');
      session.deviceName = data.deviceName;
      return json({ session: known(session).session });
    }),

    signedIn('PATCH /api/auth/user', ({ person }, body) => {
      // A field left out keeps its present value, and so do both when the body doesn't fit the
      // schema.
      const { name = person.name, role = person.role } = ProfileChange.safeParse(body).data ?? {};
      // The length is taken before trimming: 99 letters and two spaces make 101 and are refused. A
      // role, unlike a name, may be empty.
      if (!name.trim() || name.length > LONGEST) return refused('INVALID_NAME', 'A name has 1 to 100 characters.');
      if (role.length > LONGEST) return refused('INVALID_ROLE', 'A role has up to 100 characters.');
      Object.assign(person, { name: name.trim(), role: role.trim() });
      return json({ user: person });
    }),

    signedIn('POST /api/auth/sign-out', ({ token }) => {
      // Ends this session alone; others of the same person stay signed in.
      cloud.sessions.delete(token);
      return { status: 200 };
    }),
  ];
}
