import { expect, test } from 'vitest';
import { formatCpu, memorySplit, parts, share, together } from './machine-figures.ts';

const processes = [
  { pid: 1, name: 'Main', kind: 'app', cpu: 1, memoryBytes: 30 },
  { pid: 2, name: 'Window', kind: 'app', cpu: 5, memoryBytes: 50 },
  { pid: 3, name: 'Engine', kind: 'engine', cpu: 9, memoryBytes: 30 },
  { pid: 4, name: 'GPU', kind: 'app', cpu: Number.NaN, memoryBytes: 10 },
  { pid: 5, name: 'Window', kind: 'app', cpu: 5, memoryBytes: 5 },
] as const;

test.each([
  ['memory', 'Renderer Engine Main Other'],
  ['cpu', 'Renderer Engine Main Other'],
  ['name', 'Engine Main Other Renderer'],
] as const)('the parts of the application by %s', (by, order) => {
  expect(
    parts(processes, by)
      .map(({ name }) => name)
      .join(' '),
  ).toBe(order);
});

test('figures are sums, and never below nothing', () => {
  expect(together('All', processes)).toEqual({ name: 'All', cpu: 20, memoryBytes: 125 });
  expect([123.456, -1, Number.NaN].map(formatCpu)).toEqual(['123.5%', '0.0%', '0.0%']);
  expect([share(1, 3), share(5, 0), share(9, 3)]).toEqual([33, 0, 100]);
  expect(memorySplit({ cores: 1, totalBytes: 100, usedBytes: 40, load1: null }, 10)).toEqual({
    app: 10,
    other: 30,
    free: 60,
  });
});
