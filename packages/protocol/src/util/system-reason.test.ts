import { readFile, rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { RpcError } from '../ipc/rpc-error.ts';
import { reasonInWords, systemReason } from './system-reason.ts';

const here = tmpdir();
const failureOf = (work: Promise<unknown>): Promise<unknown> =>
  work.then(
    () => undefined,
    (error: unknown) => error,
  );

test.each<[() => Promise<unknown>, string]>([
  [() => readFile(join(here, 'nothing here')), 'There is no such file or folder.'],
  [() => readFile(here), 'It is a folder.'],
  [() => rename(here, join(here, 'into itself')), 'This computer cannot do that there.'],
  [() => fetch('http://127.0.0.1:2/'), 'Nothing answers there.'],
  [() => fetch('http://no-such-host.invalid/'), 'There is no such address, or no connection.'],
  [() => Promise.reject(AbortSignal.timeout(0).reason ?? new DOMException('late', 'TimeoutError')), 'There was no'],
  [
    async () => Promise.reject(Object.assign(new AggregateError([]), { code: 'ECONNREFUSED' })),
    'Nothing answers there.',
  ],
])('%s fails in words', async (work, sentence) => {
  const said = reasonInWords(await failureOf(work()));
  expect(said).toContain(sentence);
  expect(said).not.toContain(here);
});

test('a failure with a sentence of its own keeps it', () => {
  const full = Object.assign(new Error('The disk is full.', { cause: new Error('ENOSPC') }), { code: 'ENOSPC' });
  expect(systemReason(full)).toBeUndefined();
  expect(reasonInWords(full)).toBe('The disk is full.');
  expect(reasonInWords(new RpcError('file not found: a.md', 'file_not_found'))).toBe('file not found: a.md');
  expect(reasonInWords('why')).toBe('why');
});
