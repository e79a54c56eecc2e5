import { join } from 'node:path';
import type { AppWindow } from '@corvelane/desktop';
import type { EngineNotice } from '@corvelane/protocol/ipc/engine-notices';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EngineProcess } from './engine-process.ts';
import { initMessage } from './init-message.ts';
import { workerSecrets } from './worker-secrets.ts';

const notices: EngineNotice[] = [];
let lines: string[];
let engine: EngineProcess;

beforeEach(() => {
  lines = [];
  notices.length = 0;
  for (const name of ['info', 'error'] as const) {
    vi.spyOn(console, name).mockImplementation((line: string) => void lines.push(line));
  }
  engine = new EngineProcess({
    script: join(import.meta.dirname, '../test/engine-stand-in.ts'),
    initMessage: async (workspace) => {
      // Thrown before a child is created, so `start` rejects with no process to clean up.
      if (workspace === '/broken') throw new Error('connectors.json is from a newer version');
      const rest = { userData: '/data', personalRoot: '/me', approvalSecret: '', device: '', cloudApi: '' };
      const remembered = { desks: [], isKnown: false };
      const monitoring = { available: false, sentry: false };
      return initMessage({ workspace, remembered, secrets: await workerSecrets([]), monitoring, ...rest });
    },
    onStarted: async () => {},
    onMessage: () => false,
    onUnavailable: (notice) => notices.push(notice),
  });
});
afterEach(async () => {
  // Does nothing if the test already stopped its engine; otherwise it marks the end as expected,
  // so no notice follows.
  engine.kill();
  vi.restoreAllMocks();
});

test('an engine for another folder starts when the one before has saved', async () => {
  // The calls take turns: the first starts `/a`, the second finds it running and returns, the
  // third shuts it down before `/b` begins.
  await Promise.all([engine.start('/a'), engine.start('/a'), engine.start('/b')]);
  await engine.stop();
  const ended = ['[engine] got shutdown ', '[engine] saved', 'engine worker stopped with code 0'];
  expect(lines).toEqual(['[engine] got init /a', ...ended, '[engine] got init /b', ...ended]);
  expect(notices).toEqual([]);
});

test('an end that nobody asked for is told, and a start that fails leaves nothing running', async () => {
  await engine.start('/a');
  // `start` resolves once the message is posted, not when the child has read it, hence the wait.
  await expect.poll(() => lines).toContain('[engine] got init /a');
  engine.post('crash' as never);
  await expect.poll(() => notices, { timeout: 10_000 }).toEqual([{ code: 'engine-exited', exitCode: 7 }]);

  // This start clears the remembered exit before it fails, so the window below is told
  // `engine-not-started` and not `engine-exited`.
  await expect(engine.start('/broken')).rejects.toThrow('newer version');
  const tell = vi.fn();
  await engine.connect({ wire: { tell } } as unknown as AppWindow);
  expect(tell).toHaveBeenCalledWith('engine.unavailable', { code: 'engine-not-started' });
});
