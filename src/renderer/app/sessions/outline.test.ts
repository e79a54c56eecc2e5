import { expect, test } from 'vitest';
import { extractOutline } from './outline.ts';

test('the outline has the headings outside of code', () => {
  const page = '# One ##\n#tag\n```\n# no\n```\n## Learn C#\r\n####### no\n###\n### Two  ';
  expect(extractOutline(page)).toEqual([
    { level: 1, text: 'One', line: 1 },
    { level: 2, text: 'Learn C#', line: 6 },
    { level: 3, text: 'Two', line: 9 },
  ]);
});
