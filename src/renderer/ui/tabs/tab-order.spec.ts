import { moveBeside, slotFor, type TopTab } from './tab-order.ts';

const tabs: TopTab[] = [
  { value: 'A', label: 'A', pinned: true },
  { value: 'B', label: 'B', pinned: true },
  { value: 'C', label: 'C' },
  { value: 'D', label: 'D' },
];

test.each([
  ['D', 0, 2], // an open tab stays behind the pinned ones
  ['A', 4, 2], // a pinned tab stays among them
  ['D', 3, null], // its own place
  ['C', 3, 3], // the right half of the dragged tab
  ['D', 4, 4], // behind itself
  ['X', 1, null], // a tab of another strip
])('%s dropped at slot %i lands at %s', (value, raw, slot) => {
  expect(slotFor(tabs, value, raw)).toBe(slot);
});

test.each([
  ['C', 'left', null],
  ['C', 'right', { value: 'C', before: null }],
  ['A', 'right', { value: 'A', before: 'C' }],
  ['B', 'left', { value: 'B', before: 'A' }],
  ['B', 'right', null],
  ['A', 'left', null],
] as const)('%s one to the %s', (value, side, move) => {
  expect(moveBeside(tabs, value, side)).toEqual(move);
});
