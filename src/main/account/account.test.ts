/*
 * Tests the account through whole sign-ins against a local test cloud. Every test gets a new cloud
 * and a new device, and each device.start() acts as another run of the application on that
 * device's stored file. Starting twice therefore shows what outlives a run, while closing the
 * cloud or giving it trouble shows what happens offline or on a failed answer.
 */
import { readFileSync, statSync } from 'node:fs';
import { hostname } from 'node:os';
import { ACCOUNT_UNREACHABLE_SENTENCE, SIGNED_OUT } from '@corvelane/shared/bridge/account';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startCloud, type StandInCloud } from '../../../e2e/stand-ins/cloud/cloud.ts';
import { NO_ENCRYPTION } from '../secrets/codec.ts';
import { linkFrom, newDevice } from './test/device.ts';

let cloud: StandInCloud;
let device: ReturnType<typeof newDevice>;
beforeEach(async () => {
  // The account warns on the failures that these tests cause on purpose, which would fill the
  // output.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  cloud = await startCloud();
  device = newDevice(cloud);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await cloud.close();
  device.remove();
});

const mara = { user: { email: 'mara@example.org', name: 'Mara Lind' }, signInFailed: false };

/**
 * Goes the whole way of a sign-in: opening the page, taking the link from it and handing that link
 * back.
 */
async function signedIn(): Promise<ReturnType<typeof device.start>> {
  const account = device.start();
  await account.openSignIn();
  await account.finishSignIn(await linkFrom(device.page));
  return account;
}

test('who signs in through the browser is still signed in at the next start, also offline', async () => {
  const account = await signedIn();
  expect(account.state()).toMatchObject(mara);
  expect(account.cloudSession()).toMatchObject({ api: cloud.address, userId: cloud.mara.id, appVersion: '1.0.0' });
  // The refresh after a sign-in sends the device name without waiting for it. Only a later refresh
  // brings the name back, so each try refreshes again before it looks.
  await expect.poll(async () => (await account.refresh(), account.deviceName())).toBe(hostname());

  // Reading as latin1 turns every byte into one character, so encrypted bytes can be searched for
  // plain text.
  const kept = readFileSync(device.file, 'latin1');
  expect(kept).not.toMatch(/session|mara/i);
  // The mask drops the file type bits and leaves the permissions: 0o100600 becomes 0o600.
  expect(statSync(device.file).mode & 0o777).toBe(0o600);

  await cloud.close();
  const next = device.start();
  // The state is there before any request, since it starts from the user kept in storage.
  expect(next.state()).toMatchObject(mara);
  expect(await next.refresh()).toMatchObject(mara);
  expect(next.cloudSession()).not.toBeNull();

  // The cloud cannot hear of this sign-out, yet the device forgets the person, as the next start
  // shows.
  expect(await next.signOut()).toEqual(SIGNED_OUT);
  expect(device.start().state()).toEqual(SIGNED_OUT);
});

test('a link that this device did not ask for signs nobody in', async () => {
  const account = device.start();
  const other = newDevice(cloud);
  await other.start().openSignIn();
  const foreign = await linkFrom(other.page, 'as=jonas@example.org');
  other.remove();
  // An unasked link is ignored, not counted as a failed sign-in, so signInFailed stays false.
  expect(await account.finishSignIn(foreign)).toEqual(SIGNED_OUT);

  await account.openSignIn();
  // Now a sign-in is waiting. Neither a foreign link nor one without a usable state may use it up,
  // since our own link must still work afterwards.
  for (const link of [foreign, 'corvelane-dev://sign-in', 'corvelane-dev:x?state=']) {
    expect(await account.finishSignIn(link)).toEqual(SIGNED_OUT);
  }
  const ours = await linkFrom(device.page);
  expect(await account.finishSignIn(ours)).toMatchObject(mara);
  expect(await account.finishSignIn(ours)).toMatchObject(mara);
  // Just one exchange reached the cloud: the ignored links and the repeated one caused none.
  expect(cloud.asked('POST /api/auth/desktop')).toHaveLength(1);
});

test('a sign-in may end in another run of the application, but not after an hour', async () => {
  // The run that begins the sign-in is not the one that ends it, so what is pending has to be kept
  // in storage.
  await device.start().openSignIn();
  const link = await linkFrom(device.page);
  // 61 minutes is just past the hour. Without fake timers this call changes only the date, so
  // network timers keep running.
  vi.setSystemTime(Date.now() + 61 * 60_000);
  expect(await device.start().finishSignIn(link)).toEqual({ user: null, signInFailed: true });
  vi.useRealTimers();
  await device.start().openSignIn();
  expect(await device.start().finishSignIn(await linkFrom(device.page))).toMatchObject(mara);
});

test('a sign-in that did not finish is told until the next one begins', async () => {
  const account = device.start();
  await account.openSignIn();
  const failed = { user: null, signInFailed: true };
  expect(await account.finishSignIn(await linkFrom(device.page, 'refuse'))).toEqual(failed);
  // A refresh with nobody signed in keeps the failure instead of clearing it.
  expect(await account.refresh()).toEqual(failed);
  device.states.length = 0;
  const opened = account.openSignIn();
  // Checked before the promise is awaited: the old failure is cleared at once, not when the page
  // has opened.
  expect(device.states).toEqual([SIGNED_OUT]);
  await opened;
});

test('without a service, Sign in says so and opens nothing', async () => {
  await cloud.close();
  await expect(device.start().openSignIn()).rejects.toThrow(ACCOUNT_UNREACHABLE_SENTENCE);
  expect(device.states).toEqual([{ user: null, signInFailed: true }]);
  expect(device.page).toBe('');
});

test('a session that the account no longer knows is over, an answer to an older one says nothing', async () => {
  const account = await signedIn();
  // A server error does not say that the session is over, so the person last seen stays.
  cloud.trouble('GET /api/auth/session', { status: 502 });
  expect(await account.refresh()).toMatchObject(mara);

  cloud.state.sessions.clear();
  // While the first session's check is held up, somebody else signs in. The late answer about the
  // old session must not sign out the new person.
  cloud.trouble('GET /api/auth/session', {
    wait: async () => {
      await account.openSignIn();
      await account.finishSignIn(await linkFrom(device.page, 'as=jonas@example.org'));
    },
  });
  expect(await account.refresh()).toMatchObject({ user: { name: 'Jonas Berg' } });

  cloud.state.sessions.clear();
  expect(await account.refresh()).toEqual(SIGNED_OUT);
  expect(device.start().state()).toEqual(SIGNED_OUT);
});

test('a profile is changed in the account, or the reason comes back', async () => {
  const account = await signedIn();
  expect(await account.updateProfile({ role: 'Chair' })).toMatchObject({
    saved: true,
    state: { user: { role: 'Chair' } },
  });
  expect(await account.updateProfile({ name: '' })).toEqual({ saved: false, code: 'INVALID_NAME' });
  cloud.trouble('PATCH /api/auth/user', { status: 500 });
  // A server error and a closed cloud share one code, as neither gives a reason of its own.
  expect(await account.updateProfile({ name: 'M' })).toEqual({ saved: false, code: 'UNREACHABLE' });
  await cloud.close();
  expect(await account.updateProfile({ name: 'M' })).toEqual({ saved: false, code: 'UNREACHABLE' });
});

test('without a keychain a sign-in lasts as long as the application, and leaves nothing behind', async () => {
  // This leaves an encrypted file behind, which the run without a keychain can neither read nor
  // let stand.
  await signedIn();
  const account = device.start(NO_ENCRYPTION);
  expect(account.state()).toEqual(SIGNED_OUT);
  await account.openSignIn();
  expect(await account.finishSignIn(await linkFrom(device.page, 'as=jonas@example.org'))).toMatchObject({
    user: { name: 'Jonas Berg' },
  });
  // A run with encryption finds neither sign-in: the earlier file was removed and the later
  // session never written.
  expect(device.start().state()).toEqual(SIGNED_OUT);
});
