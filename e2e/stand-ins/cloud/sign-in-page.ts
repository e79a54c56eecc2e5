// The page of the account site on which a person signs in, and which hands them back to the application.
import { createHash } from 'node:crypto';
import { DESKTOP_DEV_SCHEME, DESKTOP_SCHEME } from '@corvelane/protocol/model/cloud/cloud-account';
import { escaped, page } from './page.ts';
import { plainRoute, type Reply, type Route } from './route.ts';
import type { Cloud } from './state.ts';

/**
 * Leads a person from the application to a choice of account and back again. Without a choice the
 * page links to itself with one added to the query; with one it redirects to the application's own
 * scheme. Choosing a person stores a code with the challenge and an end time, and the code goes
 * back with the state.
 */
const SIGN_IN_LASTS = 10 * 60_000;

const goTo = (location: string): Reply => ({ status: 302, headers: { location } });

export function signInRoutes(cloud: Cloud): Route[] {
  return [
    plainRoute('GET /', () => page('Your account', '<p>This is the stand-in for the account site.</p>')),

    plainRoute('GET /sign-in', ({ query }) => {
      const [scheme, state, challenge] = ['scheme', 'state', 'challenge'].map((key) => query.get(key));
      if (!state || !challenge || (scheme !== DESKTOP_DEV_SCHEME && scheme !== DESKTOP_SCHEME)) {
        return page('Sign in', '<p>Open this page from the application.</p>', 400);
      }
      const back = (answer: Record<string, string>): string =>
        `${scheme}://sign-in?${new URLSearchParams({ state, ...answer }).toString()}`;
      // Tested by presence, because the Cancel link sends the key with an empty value.
      if (query.has('refuse')) return goTo(back({ error: 'access_denied' }));
      // An email that matches nobody leads to the list of people, not to an error.
      const person = cloud.people.find(({ email }) => email === query.get('as'));
      if (!person) {
        // Each link repeats the whole query, so that scheme, state and challenge survive the
        // click.
        const choice = (label: string, key: string, value: string): string =>
          `<p><a href="?${escaped(`${query.toString()}&${new URLSearchParams({ [key]: value }).toString()}`)}">${label}</a></p>`;
        const people = cloud.people.map(({ name, email }) => choice(`Continue as ${escaped(name)}`, 'as', email));
        return page('Sign in', [...people, choice('Cancel', 'refuse', '')].join(''));
      }
      const code = createHash('sha256').update(crypto.randomUUID()).digest('base64url');
      cloud.signIns.set(code, { person, challenge, until: cloud.clock.in(SIGN_IN_LASTS) });
      return goTo(back({ code }));
    }),
  ];
}
