import { expect, test } from 'vitest';
import { isRightToLeft } from './text-direction.ts';

test.each([
  ['plain words', false],
  ['שלום world', true],
  ['world שלום', false],
  ['مرحبا', true],
  ['- [x] משימה', true],
  ['> [!note]- عنوان', true],
  ['12. ראשון', true],
  ['## [[עמוד|Page]]', true],
  ['| שם | Name |', true],
  ['Привет, 你好', false],
  ['2026 – 100 %', undefined],
  ['- [ ] ', undefined],
  ['', undefined],
])('"%s"', (text, expected) => {
  expect(isRightToLeft(text)).toBe(expected);
});
