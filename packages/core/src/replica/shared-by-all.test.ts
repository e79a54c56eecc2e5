import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import { type CloudWorkspace, startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { loadSettings, updateSettings } from '../workspace/settings.ts';
import { type Device, openDevice } from './test/device.ts';
import { otherDevice } from './test/other-device.ts';
import { isUnsent } from './workspace-settings.ts';

// What devices share beside their files: who wrote what, and the settings that hold for everybody.

let cloud: StandInCloud;
let workspace: CloudWorkspace;
let mine: Device;
beforeAll(async () => void (cloud = await startCloud()));
afterAll(() => cloud.close());
beforeEach(async () => {
  workspace = await cloud.workspace({ content: { 'Data/Plan.md': 'one\n' } });
  mine = await openDevice(cloud, workspace);
});
afterEach(() => mine.end());

test('a page’s history has what others wrote, once and in their name', async () => {
  await mine.round();
  await mine.engine.pageWrite('Plan.md', 'two\n', mine.actor);
  await mine.round();
  const other = otherDevice(cloud, workspace);
  // Makes the history come in small portions, so that reading it takes more than one answer.
  cloud.habits.historyPage = 1;
  await other.write('Data/Plan.md', 'three\n');
  await other.write('Data/Plan.md', 'four\n');
  await mine.round();
  // A second round with nothing new must not add the same entries again.
  await mine.round();
  const history = mine.engine.checkpoints.list({ pagePath: 'Plan.md' }).map(({ actor, after }) => [actor.id, after]);
  // The list has the newest first, and is turned round to read in the order of writing.
  expect(history.toReversed()).toEqual([
    [cloud.jonas.id, 'one\n'],
    [cloud.mara.id, 'two\n'],
    [cloud.jonas.id, 'three\n'],
    [cloud.jonas.id, 'four\n'],
  ]);
});

test('deletes and attachments follow the workspace, and a place for attachments is offered to one that has none', async () => {
  // The settings before any change, to show below that all others stay as they were.
  const { files } = await loadSettings(mine.root);
  await updateSettings(mine.root, { files: { attachmentLocation: 'folder', attachmentPath: 'Pictures' } });
  const changes: string[] = [];
  mine.engine.events.on(({ type }) => type === 'settings.changed' && changes.push(type));
  await mine.round();
  const place = { attachmentLocation: 'folder', attachmentPath: 'Pictures' };
  // The workspace had no place of its own, so it took the one set here.
  expect(workspace.state.settings.filesAndLinks).toEqual(place);

  const theirs = await openDevice(cloud, workspace, { person: cloud.jonas });
  await mine.replica.state.client.changeSettings(workspace.id, { trashBehaviour: 'permanent' });
  // Mine goes twice: the last round shows that nothing comes back changed from the other device.
  for (const device of [mine, theirs, mine]) await device.round();
  expect((await loadSettings(mine.root)).files).toEqual({ ...files, ...place, deleteBehaviour: 'permanent' });
  expect((await loadSettings(theirs.root)).files).toEqual({ ...files, ...place, deleteBehaviour: 'permanent' });
  // Three rounds, one change: only the new trash behaviour was written here. Settings that already
  // agree are not written again.
  expect(changes).toEqual(['settings.changed']);
  await theirs.end();
});

test('what the person sets while the cloud is asked stays', async () => {
  const set = (attachmentPath: string) =>
    updateSettings(mine.root, { files: { attachmentLocation: 'folder', attachmentPath } });
  await set('Pictures');
  const { client } = mine.replica.state;
  // Gives the round something to take in, so that it has a reason to write the settings here.
  await client.changeSettings(workspace.id, { trashBehaviour: 'permanent' });
  const offer = client.changeSettings;
  // Just this once, the person switches from Pictures to Photos before the request goes out, when
  // the round has already chosen what to offer.
  vi.spyOn(client, 'changeSettings').mockImplementationOnce(async (...offered) => {
    await set('Photos');
    return offer.apply(client, offered);
  });
  await mine.round();
  // The cloud's change is taken in without putting back the Pictures that the round had read
  // earlier.
  expect((await loadSettings(mine.root)).files).toMatchObject({
    attachmentPath: 'Photos',
    deleteBehaviour: 'permanent',
  });
});

const installed = (fields: Partial<TemplateInstallRecord> = {}): TemplateInstallRecord => ({
  id: 'weekly' as TemplateInstallRecord['id'],
  version: '1.0.0' as TemplateInstallRecord['version'],
  folder: 'Weekly',
  installedAt: '2026-05-01T00:00:00.000Z',
  by: 'Mara',
  firstRun: 'pending',
  firstRunAgent: 'agt_x',
  firstRunMessage: 'Start',
  wrote: [],
  grants: [],
  ...fields,
});

test('installed templates are known on every device', async () => {
  await mine.round();
  // Recorded after the first round, so it is the second that has to send it.
  await updateSettings(mine.root, { templates: { weekly: installed() } });
  await mine.round();
  const theirs = await openDevice(cloud, workspace, { person: cloud.jonas });
  await theirs.round();
  expect((await loadSettings(theirs.root)).templates).toEqual({ weekly: installed() });
  await theirs.end();
});

// Each row has the record here, the one in the cloud, and whether ours is sent. The later
// installation wins, June over May. At equal times the one whose first run is no longer pending
// wins, and equal records send nothing.
test.each([
  ['nothing there', installed(), undefined, true],
  ['installed later here', installed({ installedAt: '2026-06-01T00:00:00.000Z' }), installed(), true],
  ['installed later there', installed(), installed({ installedAt: '2026-06-01T00:00:00.000Z' }), false],
  ['started here', installed({ firstRun: 'done' as never }), installed(), true],
  ['started there', installed(), installed({ firstRun: 'done' as never }), false],
  ['the same', installed(), installed(), false],
])('a template’s record is sent: %s', (_, here, there, isSent) => {
  expect(isUnsent(here, there)).toBe(isSent);
});
