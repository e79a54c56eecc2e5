/*
 * Checks the hook that crash reports pass through, with a fake reporter that only keeps the hook
 * it is given. Consent is read at each report, so the same hook first drops a report and then lets
 * it out scrubbed.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { RpcError } from '@corvelane/protocol';
import type { CrashEvent, CrashHint } from '@corvelane/shared/rpc-error-tags';
import { expect, test } from 'vitest';
import { createWorkerMonitoring } from './crash-reports.ts';
import { Secrets } from './secrets.ts';
import { noSecrets } from '../test/running-engine.ts';

test('a report leaves only with consent, and without folders and keys', async () => {
  const secrets = new Secrets();
  secrets.replace({ ...noSecrets, providerKeys: { openai: 'sk-12345' } });
  const hooks: ((event: CrashEvent, hint: CrashHint) => CrashEvent | null)[] = [];
  const load = () =>
    Promise.resolve({ init: ({ beforeSend }: { beforeSend: (typeof hooks)[0] }) => void hooks.push(beforeSend) });
  const monitoring = createWorkerMonitoring(false, ['/data/Notes'], secrets, load);
  await monitoring.start();
  // The second start must not register another hook, hence the count of one below.
  await monitoring.start();
  expect(hooks).toHaveLength(1);

  const failure = new RpcError('gone', 'not_found', undefined, 'page.read');
  // A fresh event for each call, because the hook rewrites the strings of the event it is given in
  // place.
  const report = () => ({ message: `sk-12345 in /data/Notes/Plan.md and ${join(homedir(), 'x')}` });
  const send = () => hooks[0]!(report(), { originalException: failure });
  expect(send()).toBeNull();
  monitoring.setCrashReports(true);
  expect(send()).toEqual({
    message: '<secret> in <workspace file> and ~/x',
    tags: { 'rpc.code': 'not_found', 'rpc.method': 'page.read' },
  });
});
