// Signing in through the browser, to the account and to connectors, and the work that depends on it.
import { createHash } from 'node:crypto';
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync, mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, it, onTestFinished } from 'vitest';
import { newCommandId } from '@corvelane/protocol/model/cloud/cloud-resources';
import { startSignInServer } from '../sign-in-server.ts';
import { askOf, type Ask } from './ask.ts';
import { startCloud, type StandInCloud } from './cloud.ts';

/**
 * Both are replaced by begin(), which has to come first in a test: the helpers below read them
 * when called, and afterEach closes whichever cloud was started last.
 */
let cloud: StandInCloud;
let ask: Ask;
afterEach(() => cloud.close());

async function begin(): Promise<void> {
  cloud = await startCloud();
  ask = askOf(cloud);
}

/**
 * Makes a new command id on every call, so sending the same approval twice counts as two commands
 * and not as one repeated.
 */
const command = <More extends object>(more?: More) => ({ version: 1, commandId: newCommandId(), ...more! });

describe('the desktop sign-in', () => {
  // The device keeps the verifier and shows the sign-in page only its SHA-256 hash. Finishing
  // takes the verifier itself, so a link alone is not enough; `proof` lets a test send a wrong
  // one.
  const verifier = 'a'.repeat(50);
  const challenge = createHash('sha256').update(verifier).digest('base64url');
  const pageFor = (state: string) =>
    `${cloud.address}/sign-in?${new URLSearchParams({ scheme: 'corvelane-dev', state, challenge }).toString()}`;
  const finish = (link: string, proof = verifier) =>
    ask('POST /api/auth/desktop', { code: new URL(link).searchParams.get('code'), verifier: proof });

  it('comes back by a link that only the device which began it can use, once', async () => {
    await begin();
    const { link = '' } = await cloud.browser.visit(pageFor('s1'));
    expect(link).toMatch(/^corvelane-dev:\/\/sign-in\?state=s1&code=./);
    const { body } = await finish(link);
    expect(body).toMatchObject({ user: { name: 'Mara Lind' }, session: {} });
    // The first finish used up the code, so the same link with the right verifier now fails.
    expect((await finish(link)).status).toBe(400);
    const { link: other = '' } = await cloud.browser.visit(pageFor('s2'));
    // A fresh code this time, so it is the verifier alone that is refused.
    expect((await finish(other, 'b'.repeat(50))).status).toBe(400);
    cloud.browser.person = 'refuses';
    expect((await cloud.browser.visit(pageFor('s3'))).link).toBe(
      'corvelane-dev://sign-in?state=s3&error=access_denied',
    );
  });

  it('reaches the program that took the links, as on a desktop', async () => {
    await begin();
    const data = mkdtempSync(join(tmpdir(), 'links-'));
    onTestFinished(() => rmSync(data, { recursive: true, force: true }));
    mkdirSync(join(data, 'applications'));
    const [program, came] = [join(data, 'program'), join(data, 'came')];
    // Writes under another name and then renames, so the polling below finds either no file or the
    // whole link, not a half-written one.
    writeFileSync(program, `#!/bin/sh\necho "$1" > '${came}.new' && mv '${came}.new' '${came}'\n`, { mode: 0o755 });
    writeFileSync(join(data, 'applications/corvelane-dev-links.desktop'), `[Desktop Entry]\nExec=${program} %u\n`);
    // The browser's folder leads the search path, so an "xdg-open" in it is found before the
    // system's. XDG_DATA_HOME points to the folder whose "applications" holds the entry written
    // above.
    const env = { ...process.env, PATH: `${cloud.browser.folder}:${process.env['PATH']}`, XDG_DATA_HOME: data };
    spawn('xdg-open', [pageFor('s1')], { env, stdio: 'ignore' });
    // Until the link has arrived the file is missing and reading it throws; the poll takes that as
    // a failed try and goes on.
    await expect.poll(() => readFileSync(came, 'utf8')).toMatch(/^corvelane-dev:\/\/sign-in\?state=s1&code=/);
  });
});

it('signs in to connectors by itself, refreshes, and pauses work that loses its sign-in', async () => {
  await begin();
  const vendor = await startSignInServer();
  onTestFinished(() => vendor.close());
  const workspace = await cloud.workspace({ content: { 'Data/Task.md': 'Do it' } });
  // Goes the whole way: asks for a sign-in, visits the vendor's page, then reads how it ended.
  // What the vendor refuses at that time decides between "failed" and "done".
  const signIn = async () => {
    const request = { version: 1, url: `${vendor.origin}/mcp`, auth: 'oauth', name: 'Notes' };
    const { body } = await ask('POST /api/settings/connectors/notes/sign-in', request);
    await cloud.browser.visit(body.authorizationUrl);
    return (await ask(`GET /api/settings/connectors/sign-ins/${body.signInId}`)).body.status;
  };
  vendor.refuses.add('authorize');
  expect(await signIn()).toBe('failed');
  vendor.refuses.clear();
  expect(await signIn()).toBe('done');

  const open = async () => (await ask('GET /api/settings/connectors/notes/entries')).body;
  const tokenIn = ({ entries }: { entries: { oauth: string } }) => JSON.parse(entries.oauth).tokens.access_token;
  const first = await open();
  // Comparing the full list shows that the vendor knows exactly one token, the one the cloud
  // keeps. The same check after the refresh shows that the old one is gone.
  expect([...vendor.tokens]).toEqual([tokenIn(first)]);
  const refresh = ({ updatedAt }: { updatedAt: string }) =>
    ask('POST /api/settings/connectors/notes/refresh', { version: 1, updatedAt });
  const second = (await refresh(first)).body;
  expect([...vendor.tokens]).toEqual([tokenIn(second)]);
  // `updatedAt` says which version the caller wants replaced. The first was replaced already, so
  // asking again returns the second entry instead of refreshing once more.
  expect((await refresh(first)).body).toEqual(second);

  const [resource] = [...workspace.state.resources.values()].filter(({ name }) => name === 'Task.md');
  const terms = { kind: 'task', resourceId: resource!.id, subjectId: 'tsk_1', timezone: 'Europe/Berlin', scope: null };
  const approval = { ...terms, funding: 'corvelane', connectorIds: ['notes'], assistantTrusted: false };
  const at = `/api/workspaces/${workspace.id}/registrations`;
  // Nobody holds "tsk_1", so the cloud is the scheduler from the start.
  expect((await ask(`PUT ${at}`, command(approval))).body.registration).toMatchObject({ scheduler: 'cloud' });
  // From here the vendor turns refreshes down. The failed refresh also pauses the approval that
  // names "notes", and a new approval with that connector is refused, its id given as the message.
  vendor.refuses.add('refresh');
  expect((await refresh(second)).body.code).toBe('needs_reconnect');
  const { registrations } = (await ask(`GET ${at}`)).body;
  expect(registrations).toMatchObject([{ pauseReason: 'connection_lost', pausedConnectorId: 'notes' }]);
  expect((await ask(`PUT ${at}`, command(approval))).body).toMatchObject({
    code: 'connection_needs_reconnect',
    message: 'notes',
  });
});

it('lets one device hold a task, and the cloud take it when that device is silent', async () => {
  await begin();
  const workspace = await cloud.workspace({ content: { 'Data/Task.md': 'Do it' } });
  const at = `/api/workspaces/${workspace.id}`;
  // `expected` is the holder that the caller believes in, null for nobody. With "one" holding the
  // task, "two" fails with null and succeeds once it names "one".
  const hold = (replicaId: string, expected: object | null) =>
    ask(`PUT ${at}/holds/tsk_a1`, { version: 1, holder: { replicaId, deviceName: replicaId }, expected });
  expect((await hold('one', null)).body.holder).toMatchObject({ personName: 'Mara Lind' });
  expect((await hold('two', null)).body.code).toBe('hold_changed');
  expect((await hold('two', { replicaId: 'one' })).status).toBe(200);

  const [resource] = [...workspace.state.resources.values()].filter(({ name }) => name === 'Task.md');
  const terms = { kind: 'task', resourceId: resource!.id, subjectId: 'tsk_a1', timezone: 'UTC', scope: null };
  const approval = { ...terms, funding: 'corvelane', connectorIds: [], assistantTrusted: false };
  const { registration } = (await ask(`PUT ${at}/registrations`, command(approval))).body;
  // "two" holds the task by now, so its device schedules it and the cloud plans no firing.
  expect(registration).toMatchObject({ scheduler: 'device', nextFiringAt: null });
  // Moves the cloud's clock by a full lease instead of waiting; no device was heard of in between,
  // so the listing shows the cloud as scheduler.
  cloud.state.clock.advance(cloud.habits.leasesLast);
  const listed = async () => (await ask(`GET ${at}/registrations`)).body.registrations;
  expect(await listed()).toMatchObject([{ scheduler: 'cloud', leaseUntil: null }]);

  await ask(`POST ${at}/registrations/${registration.id}/fire`, command());
  const occurrences = async () => (await ask(`GET ${at}/occurrences`)).body.occurrences;
  // Firing does not wait for the work to end, hence the poll. The cancel below relies on "done"
  // being reached, as a finished occurrence can't be cancelled.
  await expect.poll(occurrences).toMatchObject([{ taskId: 'tsk_a1', status: 'done' }]);
  const [{ id }] = await occurrences();
  expect((await ask(`GET ${at}/occurrences/${id}/threads`)).body.threadIds).toHaveLength(1);
  expect((await ask(`POST ${at}/occurrences/${id}/cancel`, command())).body.code).toBe('occurrence_not_cancellable');

  await ask(`DELETE ${at}/registrations/${registration.id}`, command());
  await ask(`PUT ${at}/registrations`, command(approval));
  // A deleted registration stays in the list as ended, and approving the same task again adds a
  // new one after it.
  expect(await listed()).toMatchObject([{ status: 'ended' }, { status: 'approved' }]);
});
