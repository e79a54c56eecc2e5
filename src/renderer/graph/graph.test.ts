import { expect, test } from 'vitest';
import { graphModel } from './graph-model.ts';
import { dotAt, dotTowards, fitted, toGraph, zoomedAt } from './viewport.ts';

const node = (path: string, fileType?: 'html' | 'csv') => ({
  path,
  title: path,
  size: 1,
  ...(fileType && { fileType }),
});

test('dots grow with their links, and a link to nowhere is dropped', () => {
  const nodes = [node('a'), node('b'), node('Board.HTML', 'html'), ...'cdefg'.split('').map((path) => node(path))];
  const edges = [
    { from: 'a', to: 'b' },
    { from: 'b', to: 'a' },
    { from: 'a', to: 'gone' },
    ...'cdefg'.split('').map((from) => ({ from, to: 'a' })),
  ];
  const { dots, links, neighbours } = graphModel({ nodes, edges }, (path) => (path === 'b' ? 'red' : undefined));
  expect(dots.slice(0, 3)).toMatchObject([
    { degree: 7, radius: 14, tint: undefined },
    { degree: 2, radius: 8, tint: 'red' },
    { degree: 0, radius: 5, tint: 'var(--cvl-file-html)', label: 'Board' },
  ]);
  expect([links.length, [...neighbours[1]!]]).toEqual([7, [0]]);
});

const positions = new Float32Array([0, 0, 100, 0, 100, 300]);
const radii = [5, 10, 5];

test('the view fits all dots and never enlarges them', () => {
  expect(fitted(positions, radii, { width: 800, height: 600 })).toEqual({ x: 347.5, y: 152.5, k: 1 });
  expect(fitted(positions, radii, { width: 50, height: 50 }).k).toBe(0.2);
  expect(fitted(new Float32Array(), [], { width: 50, height: 50 })).toEqual({ x: 0, y: 0, k: 1 });
});

test('zooming keeps what is under the pointer and has its limits', () => {
  const pointer = { x: 30, y: 40 };
  const view = { x: 10, y: 20, k: 0.5 };
  const closer = zoomedAt(view, pointer, 3);
  expect([closer.k, toGraph(closer, pointer)]).toEqual([1.5, toGraph(view, pointer)]);
  expect([zoomedAt(view, pointer, 100).k, zoomedAt(view, pointer, 0.01).k]).toEqual([4, 0.2]);
});

test('a dot is found by pointer and by key', () => {
  expect(dotAt(positions, radii, { x: 100, y: 13 }, 1)).toBe(1);
  expect(dotAt(positions, radii, { x: 100, y: 15 }, 1)).toBeNull();
  expect(dotAt(positions, radii, { x: 100, y: 20 }, 0.3)).toBe(1);
  expect(dotTowards('ArrowRight', positions, { x: 0, y: 0 })).toBe(1);
  expect(dotTowards('ArrowDown', positions, { x: 100, y: 0 })).toBe(2);
  expect(dotTowards('ArrowUp', positions, { x: 100, y: 0 })).toBeNull();
});
