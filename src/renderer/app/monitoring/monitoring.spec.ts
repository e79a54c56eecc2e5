import { TestBed } from '@angular/core/testing';
import { provideRouter } from '@angular/router';
import type { TelemetryConsent } from '@corvelane/shared/bridge/system';
import type { AppState } from '@corvelane/shared/bridge/window';
import type { CrashEvent } from '@corvelane/shared/rpc-error-tags';
import { BRIDGE } from '../bridge.ts';
import type { AnalyticsOptions } from './analytics-options.ts';
import { BUILD_CONFIG, type CrashReportClient, LOAD_ANALYTICS, LOAD_CRASH_REPORTS } from './clients.ts';
import { MonitoringService } from './monitoring-service.ts';
import { TelemetrySettingsService } from './telemetry-settings-service.ts';

const ALL = { crashReportDestination: 'https://key@reports.example/1', analyticsKey: 'key' };
const APP = {
  isPackaged: true,
  homeDir: '/home/mara',
  personalRoot: '/home/mara/Corvelane',
  workspacePath: '/work/Acme',
};

async function start(choice: Partial<TelemetryConsent>, { packaged = true, keys = ALL } = {}) {
  const done: string[] = [];
  let consent: TelemetryConsent = { version: 2, crashReports: true, analytics: true, installId: 'i1', ...choice };
  let options: AnalyticsOptions | undefined;
  let report: Parameters<CrashReportClient['start']>[0]['beforeSend'] = () => null;
  const analytics = {
    initialise: (_: string, given: AnalyticsOptions) => {
      options = given;
      done.push('initialise');
    },
    optIn: () => done.push('in'),
    optOut: () => done.push('out'),
    capture: (event: string) => done.push(event),
  };
  const crashes = { start: ({ beforeSend }: Parameters<CrashReportClient['start']>[0]) => void (report = beforeSend) };
  const telemetry = {
    get: async () => consent,
    set: async (next: Partial<TelemetryConsent>) => (consent = { ...consent, ...next }),
  };
  TestBed.configureTestingModule({
    providers: [
      provideRouter([]),
      { provide: BRIDGE, useValue: { telemetry } },
      { provide: BUILD_CONFIG, useValue: keys },
      { provide: LOAD_ANALYTICS, useValue: async () => analytics },
      { provide: LOAD_CRASH_REPORTS, useValue: async () => crashes },
    ],
  });
  const monitoring = TestBed.inject(MonitoringService);
  await monitoring.start({ ...APP, isPackaged: packaged } as AppState);
  const set = async (next: Partial<TelemetryConsent>): Promise<void> => {
    await TestBed.inject(TelemetrySettingsService).set(next);
    TestBed.tick();
    await monitoring.apply(consent); // comes after what the change has begun
  };
  const crash = (message: string) => report({ message } as CrashEvent, {}) as { message: string } | null;
  return { monitoring, done, set, crash, options: () => options! };
}

test.each<[string, Parameters<typeof start>]>([
  ['the person wants none', [{ analytics: false, crashReports: false }]],
  ['the application is not installed', [{}, { packaged: false }]],
  ['the build names no service', [{}, { keys: { crashReportDestination: '', analyticsKey: '' } }]],
])('nothing is sent where %s', async (_, given) => {
  const { monitoring, done, crash } = await start(...given);
  monitoring.capture('event');
  expect([done, crash('boom')]).toEqual([[], null]);
});

test('a changed mind counts at once, in both directions', async () => {
  const { monitoring, done, set, crash } = await start({ analytics: false });
  await set({ analytics: true });
  monitoring.capture('one');
  await set({ analytics: false, crashReports: false });
  monitoring.capture('two');
  expect([done, crash('boom')]).toEqual([['initialise', 'in', 'one', 'out'], null]);
});

test('reports name neither folders nor pages', async () => {
  const { monitoring, crash, options } = await start({});
  expect(crash('cannot read /work/Acme/Plans/q1.md in /home/mara/x')?.message).toBe(
    'cannot read <workspace file> in ~/x',
  );
  monitoring.workspaceOpened('/other');
  expect(crash('at /other/a.md')?.message).toBe('at <workspace file>');

  const page = `${location.href}#/page/Secret.md`;
  const { properties, $set } = options().beforeSend({
    event: '$exception',
    properties: {
      $current_url: page,
      $pathname: '/x',
      $heatmap_data: { [page]: [1], [location.href]: [2] },
      $exception_message: 'in /work/Acme/a.md',
      $exception_list: [{ value: '/home/mara/b' }],
    },
    $set: { $initial_current_url: page },
  });
  const address = 'corvelane://app/';
  expect(properties).toEqual({
    $current_url: address,
    $pathname: '/',
    $heatmap_data: { [address]: [1, 2] },
    $exception_message: 'in <workspace file>',
    $exception_list: [{ value: '~/b' }],
  });
  expect($set).toEqual({ $initial_current_url: address });
  expect(options().recording.attribute('href', page)).toMatch(/^\*+$/);
});
