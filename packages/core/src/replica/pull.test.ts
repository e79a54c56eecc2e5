/*
 * Checks that one round fills an empty device folder from a cloud workspace, and that a later
 * round brings over edits and a new page in a new folder. One cloud serves the whole run, while
 * each test gets its own workspace and device, so nothing carries over between tests.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type CloudWorkspace, startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { type Device, openDevice } from './test/device.ts';

let cloud: StandInCloud;
let workspace: CloudWorkspace;
let device: Device;
beforeAll(async () => void (cloud = await startCloud()));
afterAll(() => cloud.close());
beforeEach(async () => {
  workspace = await cloud.workspace({
    content: {
      'Data/Notes/Plan.md': 'The plan\n',
      'Data/Home.md': 'Home\n',
      'Data/list.csv': 'a,b\n',
      'Team/Skills/x.md': 'Skill\n',
    },
  });
  device = await openDevice(cloud, workspace);
});
afterEach(() => device.end());

describe('an empty folder', () => {
  it('becomes the workspace, and follows its changes', async () => {
    await device.round();
    // Folders map to null and files to their text. The `Data/` prefix falls away here, while
    // `Team/Skills` shows up as `team:Skills`.
    const whole = {
      Notes: null,
      'Notes/Plan.md': 'The plan\n',
      'Home.md': 'Home\n',
      'list.csv': 'a,b\n',
      'team:Skills': null,
      'team:Skills/x.md': 'Skill\n',
    };
    expect(await device.contents()).toEqual(whole);
    await workspace.write('Data/Notes/Plan.md', 'The plan, again\n');
    await workspace.write('Data/list.csv', 'a,b,c\n');
    await workspace.write('Data/New/Page.md', 'New\n');
    await new Promise((r) => setTimeout(r, 100));
    await device.round();
    expect(await device.contents()).toEqual({
      ...whole,
      'Notes/Plan.md': 'The plan, again\n',
      'list.csv': 'a,b,c\n',
      New: null,
      'New/Page.md': 'New\n',
    });
    // Matching contents are not enough: a resource still waiting for text, or without a local file
    // on record, would also fail.
    expect(device.registry.resources().filter(({ textWaiting, local }) => textWaiting || !local)).toEqual([]);
  });
});
