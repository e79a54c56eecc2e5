/*
 * Checks the consent file in a real temporary folder, and the monitoring with clients that only
 * record what they are given. The consent tests begin with an absent or unusable file and go on to
 * a stored choice. The last test applies several choices to one monitoring object, because what is
 * started or told once has to hold through a change of mind.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildConfig } from '@corvelane/shared/build-config';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ConsentFile } from './consent.ts';
import { ShellMonitoring, type AnalyticsClient, type CrashReportClient } from './monitoring.ts';

let file: string;
beforeEach(() => {
  file = join(mkdtempSync(join(tmpdir(), 'telemetry-')), 'telemetry.json');
});
afterEach(() => rmSync(join(file, '..'), { recursive: true, force: true }));

test('the first run agrees, and the page changes the two switches alone', async () => {
  const first = await new ConsentFile(file).read();
  expect(first).toMatchObject({ version: 2, crashReports: true, analytics: true });
  // A second object on the same path has to arrive at the same installId, so the first read cannot
  // have kept it in its own memory alone.
  const consent = new ConsentFile(file);
  const changed = { ...first, analytics: false };
  expect(await consent.set({ crashReports: true, analytics: false })).toEqual(changed);
  expect(readFileSync(file, 'utf8')).toBe(`${JSON.stringify(changed, null, 2)}\n`);
  // Refused are a whole record with its version and installId, a missing switch, null, and a
  // number where a boolean belongs.
  for (const bad of [changed, { crashReports: true }, null, { crashReports: 1, analytics: false }]) {
    await expect(consent.set(bad)).rejects.toThrow('cvl.ipc.bad_payload');
  }
});

test.each(['{', '{"version": 1}', '{"version": 2, "crashReports": true, "analytics": true, "installId": ""}'])(
  'with %s nothing is reported until the person chooses again',
  async (text) => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    writeFileSync(file, text);
    const consent = new ConsentFile(file);
    const off = await consent.read();
    expect(off).toMatchObject({ crashReports: false, analytics: false });
    expect(logged).toHaveBeenCalledWith(expect.stringContaining(file));
    // The installId answered for the unusable file stays the same once a choice is stored.
    expect(await consent.set({ crashReports: true, analytics: true })).toMatchObject({ installId: off.installId });
    expect((await consent.read()).analytics).toBe(true);
  },
);

function monitored(
  isPackaged: boolean,
  build = { ...buildConfig, crashReportDestination: 'there', analyticsKey: 'key' },
) {
  const captured: unknown[][] = [];
  // Filled by start, so it stays undefined for as long as no crash client has been started.
  let reports: Parameters<CrashReportClient['start']>[0] | undefined;
  const crashClient: CrashReportClient = { start: (options) => (reports = options), close: async () => {} };
  const enable = vi.fn<(on: boolean) => void>();
  const analytics: AnalyticsClient = {
    enable,
    capture: (...event) => captured.push(event),
    flush: async () => {},
    shutdown: async () => {},
  };
  const monitoring = new ShellMonitoring({
    isPackaged,
    version: '1.2.3',
    build,
    places: () => ({ home: '/home/ada', workspaceRoots: ['/home/ada/Notes'] }),
    loadCrashReports: async () => crashClient,
    loadAnalytics: async () => analytics,
  });
  return { monitoring, captured, enable, report: () => reports };
}
const agreed = { version: 2, crashReports: true, analytics: true, installId: 'id' } as const;

test('a build of our own, or one without addresses, reports nothing', async () => {
  for (const { monitoring, report, enable } of [monitored(false), monitored(true, buildConfig)]) {
    expect(await monitoring.apply(agreed)).toEqual({ crashReports: false, analytics: false });
    expect(report()).toBeUndefined();
    // A service that is not available never has its client loaded, so there is nothing to switch
    // on or off.
    expect(enable).not.toHaveBeenCalled();
  }
});

test('reports follow the choice at once, and tell neither folders nor a second launch', async () => {
  const { monitoring, captured, report } = monitored(true);
  await monitoring.apply({ ...agreed, crashReports: false });
  // The crash client is started once, so this one beforeSend has to follow every later choice.
  const crash = () => report()?.beforeSend({ tags: { at: '/home/ada/Notes/secret.md' } }, {});
  expect(report()).toMatchObject({ release: 'corvelane@1.2.3', sessions: false });
  expect(crash()).toBeNull();
  await monitoring.apply({ ...agreed, analytics: false });
  expect(await monitoring.apply(agreed)).toEqual({ crashReports: true, analytics: true });
  // The home and the workspace both contain this name, so finding it would mean that a path got
  // through.
  expect(JSON.stringify(crash())).not.toContain('ada');
  // Three choices were applied, two of them with analytics on, yet the launch is told once.
  expect(captured).toEqual([['id', 'app_launched', { version: '1.2.3', arch: process.arch }]]);
  await monitoring.stop();
});
