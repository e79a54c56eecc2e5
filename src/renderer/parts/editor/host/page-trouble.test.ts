import type { PagePlace } from '@corvelane/protocol/ipc/doc-channel';
import { RpcError, UNREADABLE_FILE, WORKSPACE_MISSING } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import type { LiveContent } from '../../../app/engine/live-document.ts';
import { pageTrouble } from './page-trouble.ts';

interface State {
  onDisk?: string | null;
  place?: PagePlace;
  wentMeanwhile?: boolean;
  problem?: unknown;
  isEmpty?: boolean;
  isNowhere?: boolean;
}
const page = ({ onDisk, place = 'here', wentMeanwhile = false, problem = null, isEmpty = false }: State) => ({
  path: 'Notes/Plan.md',
  conflict: (() => (onDisk === undefined ? null : { onDisk })) as never,
  place: (() => place) as never,
  wentMeanwhile: (() => wentMeanwhile) as never,
  problem: (() => problem) as never,
  content: (() => (isEmpty ? null : ({} as LiveContent))) as never,
});
const unreadable = new RpcError('“Plan” cannot be read.', UNREADABLE_FILE);

test.each<[State, string | null, ...string[]]>([
  [{}, null],
  [{ onDisk: 'theirs' }, 'This page also changed on disk while', 'Keep mine (replaces', 'Load from disk (discards'],
  [{ place: 'gone', wentMeanwhile: true }, 'This page was deleted from disk while', 'Keep mine (recreates the file)'],
  [{ place: 'gone' }, 'This page was deleted or moved away. Your text is here, unsaved.', 'Keep mine'],
  [{ place: 'full' }, 'The disk is full. Your text is kept on this device until it can be saved.', 'Try again'],
  [{ place: 'full', isNowhere: true }, 'The disk is full. Your text is here, unsaved.', 'Try again'],
  [{ place: 'read-only' }, 'This folder is read-only. Your text is kept on this device', 'Try again'],
  [{ place: 'unwritable' }, 'This page cannot be saved. Your text is kept on this device', 'Try again'],
  [{ place: 'unreadable' }, '“Plan” cannot be read. Your text is kept on this device until it can be.', 'Try again'],
  [{ problem: unreadable }, '“Plan” cannot be read. Your text is kept on this device until it can be.', 'Try again'],
  [{ problem: unreadable, isEmpty: true }, '“Plan” cannot be read.', 'Try again'],
  [{ problem: new RpcError('', WORKSPACE_MISSING) }, null],
])('%o', (state, sentence, ...remedies) => {
  const trouble = pageTrouble(page(state), false, state.isNowhere ?? false);
  if (sentence === null) return expect(trouble).toBeNull();
  expect(trouble?.sentence).toContain(sentence);
  expect(trouble?.remedies.map(({ label }) => label)).toEqual(remedies.map((label) => expect.stringContaining(label)));
});

test('that the engine is away is no trouble of one page', () => {
  const problem = new Error('The workspace engine stopped.');
  expect(pageTrouble(page({ problem }), false, false)?.sentence).toBe(problem.message);
  expect(pageTrouble(page({ problem }), true, false)).toBeNull();
});
