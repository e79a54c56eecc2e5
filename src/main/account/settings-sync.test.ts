/*
 * Runs the settings sync on fake time against an account held in memory. `document` is what the
 * account has, `sent` lists the changes that reached it, and `unsent` plays the storage that
 * outlives a start. `meanwhile` runs inside both requests before they finish, which lets a test
 * make them fail or slip a change in between. The client is one object for all tests, so its state
 * is set anew before each.
 */
import { SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import {
  mergePersonalSettings,
  type PersonalSettings,
  type PersonalSettingsChanges,
} from '@corvelane/protocol/model/settings/personal-settings';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSettingsSync } from './settings-sync.ts';

const sessionRefused = vi.fn();
let document: { revision: number; settings: PersonalSettings };
let sent: PersonalSettingsChanges[];
let unsent: PersonalSettingsChanges | null;
/** What happens while the account is asked for something. */
let meanwhile: () => unknown;
const client = {
  signedIn: () => true,
  readUnsent: () => unsent,
  writeUnsent: (changes: PersonalSettingsChanges | null) => void (unsent = changes),
  read: async () => {
    // Taken before the wait, so a read answers with the account as it was when the read began,
    // even if a change arrives in the meantime.
    const answer = document;
    await meanwhile();
    return answer;
  },
  change: async (changes: PersonalSettingsChanges) => {
    // When this rejects, neither `sent` nor `document` has been touched, as with a request that
    // never arrived.
    await meanwhile();
    sent.push(changes);
    return (document = {
      revision: document.revision + 1,
      settings: mergePersonalSettings(document.settings, changes),
    });
  },
};
const start = () => createSettingsSync(client, sessionRefused);
/**
 * Gives a function, so that each request gets its own rejection at the moment it is made.
 */
const fail = (error: Error) => () => Promise.reject(error);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  document = { revision: 0, settings: { schemaVersion: 1 } };
  sent = [];
  unsent = null;
  meanwhile = () => {};
});
afterEach(() => {
  vi.useRealTimers();
  // Also clears the count of `sessionRefused`, which is shared by the tests.
  vi.resetAllMocks();
});

test('changes go together, two seconds after the last', async () => {
  const sync = start();
  sync.changed({ theme: 'dark' });
  await vi.advanceTimersByTimeAsync(1999);
  // One millisecond before the first change would have gone. It starts the two seconds again, so
  // at 3998 ms there is still nothing sent, though all of it is stored.
  sync.changed({ favorites: { a: ['x'] } });
  sync.changed({ favorites: { b: ['y'] } });
  await vi.advanceTimersByTimeAsync(1999);
  expect([sent, unsent]).toEqual([[], { theme: 'dark', favorites: { a: ['x'], b: ['y'] } }]);
  await vi.advanceTimersByTimeAsync(1);
  expect([sent, unsent]).toEqual([[{ theme: 'dark', favorites: { a: ['x'], b: ['y'] } }], null]);
});

test('what was not sent is tried again ever later, also by the next start, and newer changes win', async () => {
  const sync = start();
  meanwhile = fail(new TypeError('fetch failed'));
  sync.changed({ theme: 'dark', plugins: { a: null } });
  // Tries happen after 2, 7 and 17 seconds. Each warning names the wait that follows it: 5, 10,
  // then 20.
  await vi.advanceTimersByTimeAsync(2000 + 5000 + 10_000);
  const waits = vi.mocked(console.warn).mock.calls.map(([text]) => /in (\d+)s/.exec(text as string)?.[1]);
  expect(waits).toEqual(['5', '10', '20']);
  expect(await sync.pull()).toEqual({ kind: 'unavailable' });
  sync.changed({ theme: 'light' });

  meanwhile = () => {};
  document.revision = 3;
  // A second sync on the same storage stands for the next start. Its pull sends the leftovers
  // first, which takes revision 3 to 4, and the null for plugin `a` leaves no entry behind.
  const next = await start().pull();
  expect(sent).toEqual([{ theme: 'light', plugins: { a: null } }]);
  expect(next).toEqual({ kind: 'settings', revision: 4, settings: { schemaVersion: 1, theme: 'light', plugins: {} } });
});

test('nothing is lost when the application ends while changes are on their way', async () => {
  const sync = start();
  sync.changed({ theme: 'dark' });
  const { promise, resolve } = Promise.withResolvers<void>();
  // Holds the first request open until `resolve`, so the font size changes while the theme is
  // still on its way.
  const change = vi.spyOn(client, 'change').mockReturnValueOnce(promise as never);
  await vi.advanceTimersByTimeAsync(2000);
  sync.changed({ editorFontSize: 14 });
  expect(unsent).toEqual({ theme: 'dark', editorFontSize: 14 });
  resolve();
  // Lets the waiting promises go on without reaching the timer for the font size.
  await vi.advanceTimersByTimeAsync(0);
  expect(unsent).toEqual({ editorFontSize: 14 });
  change.mockRestore();
});

test('what changes while the account is read lies over what it answers', async () => {
  const sync = start();
  document = { revision: 1, settings: { schemaVersion: 1, theme: 'light', editorFontSize: 12 } };
  meanwhile = async () => {
    // Cleared first, because sending the change below calls `meanwhile` again.
    meanwhile = () => {};
    sync.changed({ theme: 'dark' });
    await vi.advanceTimersByTimeAsync(2000);
  };
  // The theme has already arrived by now and is no longer waiting to be sent, yet the answer read
  // earlier lacks it. The revision stays that of the read, 1.
  expect(await sync.pull()).toMatchObject({ revision: 1, settings: { theme: 'dark', editorFontSize: 12 } });
  expect(sent).toEqual([{ theme: 'dark' }]);
});

test('a refused session ends the tries, and what was under way is forgotten with it', async () => {
  const sync = start();
  meanwhile = () => {
    sync.forget();
    throw new SessionRefused();
  };
  sync.changed({ theme: 'dark' });
  // Twice the longest wait between tries, so a retry that was still planned would show as a second
  // call.
  await vi.advanceTimersByTimeAsync(600_000);
  expect(sessionRefused).toHaveBeenCalledOnce();
  expect(unsent).toBeNull();
  meanwhile = () => {};
  expect(await sync.pull()).toEqual({ kind: 'first' });
  expect(sent).toEqual([]);
});

test('who is signed out neither sends nor reads', async () => {
  const signedOut = createSettingsSync({ ...client, signedIn: () => false }, sessionRefused);
  signedOut.changed({ theme: 'dark' });
  expect([await signedOut.pull(), unsent]).toEqual([{ kind: 'unavailable' }, null]);
});
