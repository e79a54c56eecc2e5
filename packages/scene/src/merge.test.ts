import type { CanvasFileElement } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { sceneElements } from './elements.ts';
import { idleAppState, imageFileIds, isSyncableElement, mergeRemoteElements, syncableElements } from './merge.ts';

const element = (id: string, version: number, versionNonce: number, fields: object = {}): CanvasFileElement =>
  sceneElements([
    { id, type: 'rectangle', version, versionNonce, index: 'a1', isDeleted: false, width: 5, height: 5, ...fields },
  ])[0]!;

test.each([
  ['a higher version', [3, 1], [4, 2], 'received', [4, 2]],
  ['a lower version', [3, 1], [2, 2], 'existing', [3, 1]],
  ['a higher nonce', [4, 10], [4, 20], 'existing', [4, 10]],
  ['a lower nonce', [4, 20], [4, 10], 'received', [5, undefined]],
  ['the same copy', [4, 10], [4, 10], 'existing', [4, 10]],
] as const)('%s received', (_, [version, nonce], [otherVersion, otherNonce], winner, [endVersion, endNonce]) => {
  const existing = element('r', version, nonce, { link: 'existing' });
  const received = element('r', otherVersion, otherNonce, { link: 'received' });
  const [merged] = mergeRemoteElements([existing], [received]);
  expect(merged).toMatchObject({ link: winner, version: endVersion });
  if (endNonce === undefined) expect([10, 20]).not.toContain(merged!.versionNonce);
  else expect(merged!.versionNonce).toBe(endNonce);
});

test('both sides keep what only they hold, in drawing order', () => {
  const existing = [element('b', 1, 1, { index: 'a2' }), element('d', 1, 1, { index: 'a4' })];
  const received = [element('c', 1, 1, { index: 'a3' }), element('a', 1, 1, { index: 'a1' })];
  expect(mergeRemoteElements(existing, received).map(({ id }) => id)).toEqual(['a', 'b', 'c', 'd']);
});

test('what the person is resizing stays as it is', () => {
  const existing = element('r', 1, 1);
  const appState = { ...idleAppState(), resizingElement: existing as never };
  expect(mergeRemoteElements([existing], [element('r', 9, 9)], appState)[0]!.version).toBe(1);
});

test('deleted elements are sent for a day, invisible ones never', () => {
  const hoursAgo = (hours: number): number => Date.now() - hours * 3_600_000;
  const elements = [
    element('fresh', 1, 1, { index: 'a1', isDeleted: true, updated: hoursAgo(23) }),
    element('old', 1, 1, { index: 'a2', isDeleted: true, updated: hoursAgo(25) }),
    element('tiny', 1, 1, { index: 'a3', width: 0, height: 0 }),
    element('live', 1, 1, { index: 'a4' }),
  ];
  expect(elements.filter(isSyncableElement).map(({ id }) => id)).toEqual(['fresh', 'live']);
  expect(syncableElements(elements).map(({ id }) => id)).toEqual(['fresh', 'live']);
});

test('the images that are shown, each once', () => {
  const image = (id: string, fileId: string | null, isDeleted = false): CanvasFileElement =>
    element(id, 1, 1, { type: 'image', status: 'saved', fileId, isDeleted });
  expect(imageFileIds([image('1', 'f1'), image('2', 'f1'), image('3', 'f2', true), image('4', null)])).toEqual(['f1']);
});
