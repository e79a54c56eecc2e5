import { expect, test } from 'vitest';
import { viewModeFor } from './view-mode.ts';

test.each([
  [5, 3, 'gallery'],
  [4, 3, 'list'],
  [3, 0, 'list'],
  [0, 0, 'list'],
])('%i pictures and %i pages are a %s', (images, pages, mode) => {
  const items = [...Array(images).fill({ fileType: 'image' }), ...Array(pages).fill({})];
  expect(viewModeFor(items)).toBe(mode);
});
