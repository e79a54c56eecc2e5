/*
 * Checks the self test twice: once from outside, through the command line switch in a process of
 * its own, and once by calling it with probes that are given wrong expectations. The first shows
 * what a caller reads from the output, the second that a failing check neither hides nor stops the
 * next one.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { selfTestProbes } from './probes.ts';
import { runSelfTest, selfTestExitCode } from './self-test.ts';

const source = join(import.meta.dirname, '../..');

test('a sound build says so in one line', async () => {
  // A process that ends with another code than 0 rejects here, so the exit code is tested along
  // with the output.
  const { stdout } = await promisify(execFile)(process.execPath, [join(source, 'main/main.js'), '--cvl-self-test']);
  expect(stdout).toMatch(/^\{"version":1,"abi":"\d+","checks":\[.*\]\}\n$/);
  expect(JSON.parse(stdout)).toMatchObject({
    checks: [
      { name: 'sqlite-vec loads', ok: true, detail: expect.stringMatching(/^v\d/) },
      { name: 'embedder answers', ok: true, detail: '384 dimensions' },
      { name: 'node runtime runs', ok: true, detail: process.version },
    ],
  });
});

test('each check fails by itself and says why', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'self-test-'));
  try {
    const model = join(folder, 'corvelane/hashed-ngrams-v1');
    mkdirSync(model, { recursive: true });
    // The worker still answers with 384 numbers, so claiming 768 makes only the comparison fail,
    // not the embedder.
    writeFileSync(join(model, 'config.json'), '{"model_type": "hashed-ngrams", "hidden_size": 768}');
    writeFileSync(join(folder, 'package.json'), '{"version": "1.2.3"}');
    const report = await runSelfTest(
      selfTestProbes({
        embedderScript: join(source, 'workers/embedder.worker.ts'),
        embedding: { modelPath: folder, allowDownload: false, cacheDir: folder },
        nodeRuntime: process.execPath,
        runtimeManifest: join(folder, 'package.json'),
      }),
    );
    // The extension depends on nothing in the folder and passes; one failure among three is enough
    // for exit code 1.
    expect(report.checks.map(({ ok, detail }) => (ok ? 'ok' : detail))).toEqual([
      'ok',
      'expected 768 dimensions, got 384',
      `expected v1.2.3, got ${process.version}`,
    ]);
    expect(selfTestExitCode(report)).toBe(1);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
