/*
 * Checks that menu targets differ from each other and survive the round trip through text.
 */
import { expect, test } from 'vitest';
import { menuTargetItems, menuTargetOf, parseMenuTarget } from './menu-template.ts';

test('every item has a target of its own that leads back to it', () => {
  const targets = menuTargetItems.map(menuTargetOf);
  expect(new Set(targets).size).toBe(targets.length);
  // A parsed target has neither title nor chord, so it need only match a part of the item.
  for (const item of menuTargetItems) expect(item).toMatchObject(parseMenuTarget(menuTargetOf(item)));
  expect(targets).toEqual(expect.arrayContaining(['page.new', 'format:task', 'action:tasksBoard']));
});
