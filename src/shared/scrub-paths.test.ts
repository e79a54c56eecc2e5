/*
 * Pins down how paths and window addresses are replaced, first in single texts and then throughout
 * a nested report, and which tags a failed engine request adds to a report.
 */
import { expect, test } from 'vitest';
import { RpcError } from '@corvelane/protocol/ipc/rpc-error';
import { tagRpcError } from './rpc-error-tags.ts';
import { scrubPaths, scrubText } from './scrub-paths.ts';

/**
 * The last two roots have nothing left once closing slashes are cut, so they are not searched for;
 * otherwise '/' would match in nearly every path. The first one loses its closing backslash the
 * same way.
 */
const places = { home: '/Users/ann', workspaceRoots: ['C:\\Users\\ann\\Notes\\', '/Users/ann/Notes', '/', ''] };

test.each([
  ['open /Users/ann/Documents/x failed', 'open ~/Documents/x failed'],
  ["read '/Users/ann/Notes/My plan.md' failed", "read '<workspace file>' failed"],
  ["read '/Users/ann/Notes/Ann's plan.md', then", "read '<workspace file>', then"],
  ["read '/Users/ann/Notes/My plan\nnext line", "read '<workspace file>\nnext line"],
  ['at x (/Users/ann/Notes/a.md:10:2)', 'at x (<workspace file>:10:2)'],
  ['/Users/ann/Notes/a.md, /Users/ann/Notes: both', '<workspace file>, <workspace file>: both'],
  ['C:\\Users\\ann\\Notes\\a.md', '<workspace file>'],
  ['file:///C:/Users/ann/Notes/a.md', 'file://<workspace file>'],
  ['/Users/anna/x', '/Users/anna/x'],
  ['/Users/ann/Notes2/x', '~/Notes2/x'],
  ['/Users/ann.old', '~.old'],
  ['app://main/#/page/Notes/plan.md', 'app://main/#/page'],
  ['went "app://main/#/page?x=#/y" on', 'went "app://main/#/page" on'],
])('%s', (text, scrubbed) => {
  expect(scrubText(text, places)).toBe(scrubbed);
});

test('a root is found however its letters are written', () => {
  // The 'é' can be one character or a letter with a separate accent, and a file address writes the
  // percent sign as '%25', so this root is sought in several forms.
  const café = { home: '/home/x', workspaceRoots: ['/data/Café 100%'] };
  const written = ['/data/Café 100%/a', '/data/Café 100%/a'.normalize('NFD'), 'file:///data/Caf%C3%A9%20100%25/a'];
  expect(written.map((text) => scrubText(text, café))).toEqual([
    '<workspace file>',
    '<workspace file>',
    'file://<workspace file>',
  ]);
});

test('a report is scrubbed through and through, but for what belongs to others', () => {
  const error = new Error('/Users/ann/Notes/a.md');
  const report: Record<string, unknown> = { frames: [{ '/Users/ann/x': ['/Users/ann/y', 7] }], error };
  // The report now contains itself, so the walk ends only because it remembers the objects it has
  // seen.
  report['self'] = report;
  expect(scrubPaths(report, places)).toBe(report);
  expect(report['frames']).toEqual([{ '~/x': ['~/y', 7] }]);
  // An `Error` is neither a list nor a plain record, so its message stays untouched.
  expect(error.message).toBe('/Users/ann/Notes/a.md');
});

test('a report of a failed request names its code and method', () => {
  const event = { tags: { arch: 'x64' } };
  const failure = new RpcError('gone', 'not_found', undefined, 'page.read');
  expect(tagRpcError(event, { originalException: failure }).tags).toEqual({
    arch: 'x64',
    'rpc.code': 'not_found',
    'rpc.method': 'page.read',
  });
  // Any other error gives back the very same event, not a copy.
  expect(tagRpcError(event, { originalException: new Error('x') })).toBe(event);
});
