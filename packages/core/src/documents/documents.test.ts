/*
 * Checks that page texts survive concurrent change. Documents grown from one state exchange only
 * the updates the other lacks and must end with the same text, while plain texts go through a
 * three-way merge and a test of whether a change can still be taken back. The last test saves a
 * document to a temporary folder and opens it again against a newer file text.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { mergedChange } from './merged-change.ts';
import { YjsShadowDoc } from './shadow-doc.ts';
import { ShadowStore } from './shadow-store.ts';
import { isUntouched } from './untouched-change.ts';

/**
 * The second document is loaded from the first one's state, so both hold the same items; two
 * unrelated ones could hold the text twice once merged.
 */
const peers = (text: string): [YjsShadowDoc, YjsShadowDoc] => {
  const doc = YjsShadowDoc.seedFromText(text);
  return [doc, YjsShadowDoc.fromState(doc.encode())];
};

test('changes made apart merge, each as few characters', () => {
  const [here, there] = peers('Roses are red.\nViolets are blue.\n');
  here.setText('Roses are dark red.\nViolets are blue.\n', 'agent', { actor: { kind: 'agent', id: 'a' } });
  there.setText('Roses are red.\nViolets are blue.\nSo are you.\n', 'external');
  here.applyUpdate(there.diffFrom(here.stateVector()), 'relay');
  expect(here.text()).toBe('Roses are dark red.\nViolets are blue.\nSo are you.\n');
});

test('characters of two code units stay whole, whatever they turn into', () => {
  const signs = ['😀', '😁', '🏳️‍🌈', 'é', 'a', '👩‍👩‍👧', '\n', '🚀'];
  let seed = 7;
  // A fixed seed makes each run draw the same texts. The seed keeps the whole remainder and only
  // the answer is reduced: 7 becomes 337897, and `pick(9)` gives 1.
  const pick = (most: number): number => (seed = (seed * 48_271) % 2_147_483_647) % most;
  const text = (): string => Array.from({ length: pick(9) }, () => signs[pick(signs.length)]).join('');
  for (let turn = 0; turn < 2000; turn += 1) {
    const [here, there] = peers(text());
    const next = text();
    here.setText(next, 'agent');
    there.applyUpdate(here.diffFrom(there.stateVector()), 'relay');
    expect([here.text(), there.text()]).toEqual([next, next]);
  }
});

test.each([
  ['abc', 'abXc', 'aYbc', 'aYbXc'],
  ['abc', 'abc', 'abd', 'abd'],
  ['one two', 'one two three', 'zero two', 'zero two three'],
  [
    'Restart it.',
    'Call Jonas, then restart it.',
    'Look, then restart it.',
    'Look, then restart Call Jonas, then restart it.',
  ],
  ['the gatway', 'the gateway', 'the gatways', 'the gateways'],
])('a change of %j is carried onto %j', (base, standing, changed, merged) => {
  const doc = YjsShadowDoc.seedFromText(standing);
  doc.applyDelta(mergedChange(base, standing, changed), 'agent');
  expect(doc.text()).toBe(merged);
});

// The last text but one keeps all 30 characters of what was taken away and only adds "old ", so
// the removal counts as put back.
test.each([
  ['The gatway works.', 'The gateway works.', 'Look: the gateway works. Well!', true],
  ['The gatway works.', 'The gateway works.', 'The portal runs.', false],
  ['', 'Text by Scout', 'Else now', false],
  ['One.\n', 'One.\nTwo.\n', 'Zero.\nOne.\nTwo.\nThree.\n', true],
  ['One.\n', 'One.\nTwo.\n', 'One.\n', false],
  ['One.\n', 'One.\nTwo long words.\n', 'One.\nTwo very long words.\n', false],
  ['One.\nCall Jonas.\nThree.\n', 'One.\nThree.\n', 'One.\nWater the trees.\nThree.\n', true],
  ['One.\nTwo.\nThree.\n', 'One.\nThree.\n', 'Hi.\nTwo.\nThree.\nFour.\n', false],
  ['Call Jonas about the printer.\n', '', 'Call Jonas about the old printer.\n', false],
  ['Call Jonas about the printer.\n', '', 'The garden is open on Sunday.\n', true],
])('the change from %j to %j can be taken out of %j: %j', (before, after, standing, expected) => {
  expect(isUntouched({ before, after }, standing)).toBe(expected);
});

test('an update tells whether it would wait for what it builds on', () => {
  const [here, there] = peers('abc');
  there.setText('abcd', 'agent');
  // Taken after "d" and before "e", so the first diff holds "e" alone, which hangs on a "d" that
  // `here` lacks.
  const known = there.stateVector();
  there.setText('abcde', 'agent');
  expect(here.wouldHold(there.diffFrom(known))).toBe(true);
  expect(here.wouldHold(there.diffFrom(here.stateVector()))).toBe(false);
});

test('a page keeps its document while it is closed', async () => {
  const store = new ShadowStore(mkdtempSync(join(tmpdir(), 'shadow-')));
  const { doc, fresh } = await store.open('a.md', 'one');
  expect(fresh).toBe(true);
  // `open` writes nothing itself; unsaved, the second call would seed afresh.
  await store.saveState('a.md', doc.encode());
  const again = await store.open('a.md', 'one two');
  expect([again.fresh, again.doc.text()]).toEqual([false, 'one two']);
  // The reopened document already holds these items, so merging them repeats no text.
  again.doc.applyUpdate(doc.encode(), 'relay');
  expect(again.doc.text()).toBe('one two');
  expect(store.fileFor('team:a.md')).not.toBe(store.fileFor('a.md'));
});
