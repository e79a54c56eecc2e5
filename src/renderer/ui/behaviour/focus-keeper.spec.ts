import { TestBed } from '@angular/core/testing';
import { expect, test } from 'vitest';
import { FocusKeeper } from './focus-keeper.ts';

test('what opens late may take the focus from where it was asked for, not from somebody who went on elsewhere', () => {
  const keeper = TestBed.inject(FocusKeeper);
  const [button, field] = ['button', 'input'].map((name) => document.body.appendChild(document.createElement(name)));
  const point = (at: Element): unknown => at.dispatchEvent(new Event('pointerdown', { bubbles: true }));
  expect(keeper.isAwaited()).toBe(true);
  button!.focus();
  expect(keeper.isAwaited()).toBe(false);
  keeper.expect();
  point(button!);
  expect(keeper.isAwaited()).toBe(true);
  point(field!);
  expect(keeper.isAwaited()).toBe(false);

  keeper.expect();
  field!.focus();
  expect(keeper.isAwaited()).toBe(true);
  field!.dispatchEvent(new Event('input', { bubbles: true }));
  expect(keeper.isAwaited()).toBe(false);
  for (const element of [button, field]) element!.remove();
});
