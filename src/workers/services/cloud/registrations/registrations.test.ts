import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EngineClient, Registration } from '@corvelane/protocol';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type CloudWorkspace, type StandInCloud, startCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import { noSecrets, type RunningEngine, startEngine } from '../../../test/running-engine.ts';

let cloud: StandInCloud;
let workspace: CloudWorkspace;
let engine: RunningEngine;
let ask: EngineClient;

beforeAll(async () => {
  cloud = await startCloud();
  workspace = await cloud.workspace();
  engine = startEngine();
  const { address: api, mara } = cloud;
  const cloudSession = { api, userId: mara.id, cookie: mara.cookie, appVersion: '1.0.0' };
  engine.child.post({ ...noSecrets, type: 'secrets', cloudSession });
  ask = (await engine.window()).ask;
  // Tried again until it succeeds, for up to 30 seconds, since a connect that rejects only counts
  // as not yet.
  await vi.waitFor(() => ask['cloud.connect']({ workspaceId: workspace.id, name: 'Studio' }), 30_000);
});
afterAll(async () => {
  await engine.stop();
  await cloud.close();
});

const page = (name: string): string => readFileSync(join(engine.root, `Team/Tasks/${name}.md`), 'utf8');
const inCloud = (id: string): Registration['status'][] =>
  workspace.state.approvals.flatMap(({ registration }) => (registration.subjectId === id ? [registration.status] : []));
const make = async (name: string) => {
  const { id } = await ask['task.create']({ name, prompt: 'Look', schedule: '0 9 * * *' });
  return { kind: 'task', subjectId: id } as const;
};
const timezone = 'Europe/Oslo';
const actor = { kind: 'user', id: 'ada' } as const;

test('a task is handed to the cloud, runs and rests there, and is taken back', async () => {
  const subject = await make('Daily');
  const { subjectId: id } = subject;
  expect(await ask['registration.terms'](subject)).toMatchObject({ path: 'team:Tasks/Daily.md', funding: 'corvelane' });
  const { registration } = await ask['registration.approve']({ ...subject, timezone });
  // The device that has run it lets go of it first.
  expect(registration).toMatchObject({ status: 'approved', scheduler: 'device', timezone });
  // The approval answers before the hand-over is through, so the change of scheduler has to be
  // waited for.
  await vi.waitFor(async () => {
    expect(await ask['registration.list']({})).toMatchObject({ registrations: [{ scheduler: 'cloud' }] });
  }, 20_000);
  expect(page('Daily')).toContain('cloud: true');
  expect(await ask['task.runNow']({ id })).toEqual({ ranOn: 'cloud' });
  await ask['task.setEnabled']({ id, enabled: false });
  // Switching the task off pauses the registration and does not end it, so it can be resumed below
  // without a new approval.
  expect(await ask['registration.list']({})).toMatchObject({
    registrations: [{ status: 'paused', pauseReason: 'person' }],
  });
  await ask['task.setEnabled']({ id, enabled: true });

  await ask['registration.end'](subject);
  // No waiting here: the end answers only after the cloud has ended the registration and the mark
  // is gone.
  expect(inCloud(id)).toEqual(['ended']);
  expect(page('Daily')).not.toContain('cloud:');
  // One that ended stands before the new one.
  await ask['registration.approve']({ ...subject, timezone });
  await ask['registration.end'](subject);
  expect(inCloud(id)).toEqual(['ended', 'ended']);
});

test('an approval that the cloud refuses leaves new work on the device, and old work in the cloud', async () => {
  const subject = await make('Weekly');
  // One call makes one request fail, which is why the approval between the two refusals goes
  // through.
  const refuse = () => cloud.trouble('PUT /api/workspaces/*/registrations', { code: 'permission_denied' });
  refuse();
  await expect(ask['registration.approve']({ ...subject, timezone })).rejects.toMatchObject({
    code: 'permission_denied',
  });
  // This approval had set the mark itself, so its failure takes the mark away again.
  expect(page('Weekly')).not.toContain('cloud:');
  await ask['registration.approve']({ ...subject, timezone });
  refuse();
  // The mark was there before this attempt, so the failure leaves it: the earlier approval still
  // stands, and without the mark a device would start the work as well.
  await expect(ask['registration.approve']({ ...subject, timezone })).rejects.toThrow();
  expect(page('Weekly')).toContain('cloud: true');
});

test('work taken back without the cloud ends there as soon as the cloud is reached', async () => {
  const subject = await make('Monthly');
  await ask['registration.approve']({ ...subject, timezone });
  // With every listing dropped before it arrives, the engine cannot find out which registration to
  // end, and a plain end fails before it touches the page.
  const callOff = cloud.trouble('GET /api/workspaces/*/registrations', { drop: 'before', times: 1000 });
  await expect(ask['registration.end'](subject)).rejects.toMatchObject({ code: 'cloud_unreachable' });
  expect(page('Monthly')).toContain('cloud: true');
  await ask['registration.end']({ ...subject, takeBack: true });
  expect(page('Monthly')).not.toContain('cloud:');
  // The page is already free while the cloud still has its approval. This is the gap that the owed
  // end has to close.
  expect(inCloud(subject.subjectId)).toEqual(['approved']);
  callOff();
  // Listing settles what is owed before it answers, so the cloud can be checked right after it.
  const { registrations } = await ask['registration.list']({});
  expect(
    registrations.filter(({ subjectId, status }) => subjectId === subject.subjectId && status !== 'ended'),
  ).toEqual([]);
  expect(inCloud(subject.subjectId)).toEqual(['ended']);
});

/** An agent whose routine the cloud runs. */
async function makeAgent(name: string): Promise<string> {
  // The id is written into the page's frontmatter, so it is known without asking the engine for
  // it.
  const id = `agt_${name.toLowerCase()}`;
  const markdown = `---\nid: ${id}\nroutine:\n  schedule: "0 9 * * *"\n---\n\nLook around.\n`;
  await ask['page.write']({ path: `team:Agents/${name}.md`, markdown, actor });
  await ask['routine.setEnabled']({ agentId: id, enabled: true });
  await ask['registration.approve']({ kind: 'routine', subjectId: id, timezone });
  return id;
}

test('a routine that nothing starts any more ends in the cloud', async () => {
  const agentId = await makeAgent('Quill');
  await ask['agent.update']({ agentId, patch: { routine: { schedule: '0 8 * * *' } } });
  // A new schedule leaves the approval alone; only removing the routine ends it.
  expect(inCloud(agentId)).toEqual(['approved']);
  await ask['agent.update']({ agentId, patch: { routine: null } });
  await vi.waitFor(() => expect(inCloud(agentId)).toEqual(['ended']), 20_000);
});

test('one place runs the work when an answer was lost, or when another device has approved it anew', async () => {
  const subject = await make('Yearly');
  // Here the request arrives and only its answer is lost, so the cloud holds an approval that the
  // engine has not heard of.
  cloud.trouble('PUT /api/workspaces/*/registrations', { drop: 'after' });
  await expect(ask['registration.approve']({ ...subject, timezone })).rejects.toMatchObject({
    code: 'cloud_unreachable',
  });
  const listed = async () =>
    (await ask['registration.list']({})).registrations.filter(({ subjectId }) => subjectId === subject.subjectId);
  // The failed approval removed its mark and noted that it had asked. Settling then finds the
  // approval in the cloud, lets it stand and marks the page again.
  expect(await listed()).toMatchObject([{ status: 'approved' }]);
  expect(page('Yearly')).toContain('cloud: true');

  const callOff = cloud.trouble('GET /api/workspaces/*/registrations', { drop: 'before', times: 1000 });
  await ask['registration.end']({ ...subject, takeBack: true });
  expect(page('Yearly')).not.toContain('cloud:');
  const approval = workspace.state.approvals.find(({ registration }) => registration.subjectId === subject.subjectId)!;
  // A later time makes this look like an approval given by another device. The owed end carries
  // the earlier time, so the two differ and the approval must survive.
  approval.registration = { ...approval.registration, approvedAt: new Date().toISOString() };
  callOff();
  expect(await listed()).toMatchObject([{ status: 'approved' }]);
  expect(page('Yearly')).toContain('cloud: true');
});

test('with an agent or a project goes what the cloud runs for it', async () => {
  await makeAgent('Scout');
  const wish = { name: 'Elms', goal: 'Plant elms', context: [], monthlyCapUsd: 1, stuckThreads: 3 };
  const { id } = await ask['project.create']({ ...wish, coordinator: 'agt_scout', by: 'ada' });
  await ask['registration.approve']({ kind: 'project', subjectId: id, timezone });
  expect([inCloud('agt_scout'), inCloud(id)]).toEqual([['approved'], ['approved']]);

  // The project goes first, while the agent that coordinates it still exists.
  await ask['project.delete']({ id });
  await ask['page.delete']({ path: 'team:Agents/Scout.md', actor });
  await vi.waitFor(() => expect([inCloud('agt_scout'), inCloud(id)]).toEqual([['ended'], ['ended']]), 20_000);
  // The hold must still be there with nobody holding it: an absent one would give undefined, which
  // is not null.
  await vi.waitFor(() => expect(workspace.state.holds.get('agt_scout')?.holder).toBeNull(), 20_000);
});
