// Who is signed in where.
import type { Cloud, Person, Session } from './state.ts';

/**
 * Signing in files a session under its token. The token travels as a cookie and is picked out
 * again when a request brings its cookies.
 */
const COOKIE = 'corvelane.session';

export const cookieOf = ({ token }: Session): string => `${COOKIE}=${token}`;

export function signIn(cloud: Cloud, person: Person, token: string = crypto.randomUUID()): Session {
  const session = { token, person };
  cloud.sessions.set(token, session);
  return session;
}

export function sessionOf(cloud: Cloud, cookie = ''): Session | undefined {
  const token = cookie
    .split(';')
    .map((pair) => pair.trim())
    .find((pair) => pair.startsWith(`${COOKIE}=`));
  // The slice drops the cookie's name and the equals sign.
  return token === undefined ? undefined : cloud.sessions.get(token.slice(COOKIE.length + 1));
}
