/*
 * Tests the cloud channels as the page would call them, with a real account, vault and pointer
 * file on a temporary device and a local test cloud behind them. The setup collects the handlers
 * that the part registers, and ask() runs one by its channel name. The tests follow provider keys,
 * the list of workspaces and the opening of one in a folder, and check in which form each failure
 * reaches the page.
 */
import { randomBytes } from 'node:crypto';
import { dirname, join } from 'node:path';
import { answerQuestions, type Wire } from '@corvelane/desktop';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startCloud, type StandInCloud } from '../../../e2e/stand-ins/cloud/cloud.ts';
import { ACCOUNT_UNREACHABLE_SENTENCE } from '@corvelane/shared/bridge/account';
import { cloudOutcomeSentence } from '../../renderer/app/sync/cloud-refusals.ts';
import { appPointerFile } from '../files/app-pointer.ts';
import { codecWith } from '../secrets/codec.ts';
import { secretsVault } from '../secrets/vault.ts';
import type { Shell } from '../shell.ts';
import { cloudBindingOf } from '../workspace/cloud-binding.ts';
import { cloudPart } from './cloud-part.ts';
import { linkFrom, newDevice } from './test/device.ts';

let cloud: StandInCloud;
let device: ReturnType<typeof newDevice>;
let account: ReturnType<typeof device.start>;
/**
 * A mock, since a real relaunch would end the test run.
 */
const relaunch = vi.fn<(workspace: string) => void>();
/** Calls a channel as the page does. */
let ask: (channel: string, ...args: unknown[]) => Promise<unknown>;

beforeEach(async () => {
  // Keeps a key in the environment of the machine that runs the tests from deciding what happens
  // for this provider.
  vi.stubEnv('OPENAI_API_KEY', '');
  cloud = await startCloud();
  device = newDevice(cloud);
  account = device.start();
  const answers = new Map<string, (caller: never, args: unknown[]) => unknown>();
  // Joining ".." to a file's path drops the file's name, so /tmp/x/account gives /tmp/x/secrets.
  // All files of a test thus lie side by side in the device's folder.
  const vault = secretsVault(join(device.file, '../secrets'), codecWith(randomBytes(32)));
  const pointer = appPointerFile(join(device.file, '../app.json'));
  const personalRoot = join(device.file, '../personal');
  // Holds just the fields that these tests need, hence the cast through unknown.
  const shell = { account, vault, pointer, personalRoot, workspace: { path: null }, relaunch } as unknown as Shell;
  cloudPart(shell).channels!({ answer: (channel, f) => void answers.set(channel, f as never) } as Wire);
  // Being async, it turns an error thrown by a handler into a rejection, which the tests can
  // await.
  ask = async (channel, ...args) => answers.get(channel)!({} as never, args);
  // Only this provider has a key on the device, so asking to send the other one shows the case
  // without a key.
  vault.save('anthropic', 'sk-device');
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await cloud.close();
  device.remove();
});

async function signIn(): Promise<void> {
  await account.openSignIn();
  await account.finishSignIn(await linkFrom(device.page));
}

test('keys go to the account and never to the page, and every failure has a code', async () => {
  expect(await ask('cloud.providerKeys')).toEqual({ refused: 'signed_out' });
  // Nobody is signed in here either, but the missing key is what gets told.
  expect(await ask('cloud.sendProviderKey', 'openai')).toEqual({ refused: 'no_device_key' });
  // Both refusals were decided on the device, without a request to the cloud.
  expect(cloud.log).toEqual([]);

  await signIn();
  // Sending takes the key from the vault by its provider, while setting takes the one typed in.
  expect(await ask('cloud.sendProviderKey', 'anthropic')).toMatchObject({ key: { provider: 'anthropic' } });
  expect(await ask('cloud.setProviderKey', 'openai', 'sk-typed')).toMatchObject({ key: { provider: 'openai' } });
  const listed = await ask('cloud.providerKeys');
  expect(listed).toMatchObject({ keys: [{ provider: 'anthropic' }, { provider: 'openai' }] });
  // Both keys begin with "sk-", so this one pattern would find either of them in the answer.
  expect(JSON.stringify(listed)).not.toMatch(/sk-/);
  expect(await ask('cloud.removeProviderKey', 'openai')).toEqual({ removed: true });

  // A code from the cloud passes through unchanged. A server error, an answer of the wrong shape
  // and a dropped connection all become unreachable, and a 401 becomes signed_out.
  for (const [trouble, refused] of [
    [{ code: 'provider_key_invalid' }, 'provider_key_invalid'],
    [{ status: 500 }, 'unreachable'],
    [{ answer: { keys: 1 } }, 'unreachable'],
    [{ drop: 'before' }, 'unreachable'],
    [{ status: 401 }, 'signed_out'],
  ] as const) {
    cloud.trouble('GET /api/settings/provider-keys', trouble);
    expect(await ask('cloud.providerKeys')).toEqual({ refused });
  }
});

test('workspaces are listed, made, renamed and deleted', async () => {
  // Unlike the provider keys, this channel rejects when nobody is signed in, so the page has to
  // catch it.
  await expect(ask('cloud.workspaces')).rejects.toThrow();
  await signIn();
  const { workspaceId } = (await ask('cloud.createWorkspace', 'Studio')) as { workspaceId: string };
  // Null stands for a change that went through; a refusal would be an object.
  expect(await ask('cloud.renameWorkspace', workspaceId, 'Atelier')).toBeNull();
  // No folder on this device belongs to the workspace yet, so it has no local path and cannot be
  // the current one.
  const atelier = { id: workspaceId, name: 'Atelier', role: 'admin', localPath: null, current: false };
  expect(await ask('cloud.workspaces')).toEqual([atelier]);
  expect(await ask('cloud.deleteWorkspace', workspaceId)).toBeNull();
  // A refusal with a code comes back as a value, while a lost connection or an unreadable answer
  // rejects with a sentence.
  cloud.trouble('POST /api/workspaces', { code: 'invalid_name' });
  expect(await ask('cloud.createWorkspace', '/')).toEqual({ refused: 'invalid_name' });
  cloud.trouble('POST /api/workspaces', { drop: 'before' });
  await expect(ask('cloud.createWorkspace', 'Studio')).rejects.toThrow(ACCOUNT_UNREACHABLE_SENTENCE);
  cloud.trouble('POST /api/workspaces', { answer: { workspace: 1 } });
  await expect(ask('cloud.createWorkspace', 'Studio')).rejects.toThrow('Update the app.');
});

test('a workspace of the cloud gets a folder here, which the next run opens', async () => {
  // Made directly in the cloud, so this device has no folder for it at first.
  const { id } = await cloud.workspace();
  expect(await ask('cloud.openWorkspace', id, 'Studio')).toEqual({ error: 'Sign in first.' });
  await signIn();
  // Answers the question for a folder in place of a person, with the folder that holds the
  // device's files.
  answerQuestions({ path: () => dirname(device.file) });
  // The first try fails on purpose. The second still gets the plain name "Studio", so the failure
  // left nothing that takes the name.
  cloud.trouble('GET /api/workspaces/*', { status: 500 });
  expect(await ask('cloud.openWorkspace', id, 'Studio')).toEqual({
    error: 'Corvelane ran into a problem. Try again in a moment.',
  });
  const path = join(device.file, '../Studio');
  expect(await ask('cloud.openWorkspace', id, 'Studio')).toEqual({ path });
  // The folder itself records which workspace it belongs to, and that is what the next run goes
  // by.
  expect(cloudBindingOf(path)).toEqual({ id, name: 'Studio' });
  // The relaunch may come later than the answer, so this waits for it, up to 20 seconds.
  await vi.waitFor(() => expect(relaunch).toHaveBeenCalledWith(path), 20_000);
  expect(await ask('cloud.workspaces')).toMatchObject([{ id, localPath: path }]);
});

// Each row pairs a trouble in the cloud with the sentence that the person reads. The wait of 61
// seconds in the rate limit row does not show up in its sentence.
test.each([
  [{ status: 401 }, 'Sign in to keep syncing.'],
  [{ code: 'permission_denied' }, 'You may not change this workspace.'],
  [{ code: 'file_too_large' }, 'It is too large for the cloud.'],
  [
    { code: 'rate_limited', retryAfter: 61 },
    'The cloud asked this device to slow down. The change goes with the next sync.',
  ],
  [{ answer: { later: 1 } }, "This version of the app can't sync with Corvelane Cloud. Update the app."],
  [{ drop: 'before' }, 'Corvelane Cloud cannot be reached. Try again when you are back online.'],
] as const)('a change answered with %j is told as: %s', async (trouble, sentence) => {
  await signIn();
  const { id } = await cloud.workspace();
  cloud.trouble('DELETE /api/workspaces/*', trouble);
  // The answer goes through the page's own wording, so a code that the two sides understand
  // differently would fail here.
  expect(cloudOutcomeSentence((await ask('cloud.deleteWorkspace', id)) as never)).toBe(sentence);
});
