import { expect, test } from 'vitest';
import { readText } from './read-file.ts';

test.each([
  ['a text in the usual Western encoding', Buffer.from('Größe', 'latin1'), { text: 'Größe', truncated: false }],
  ['no more of a text than is shown', `a${'€'.repeat(100)}`, { text: 'a€€€€', truncated: true }],
])('reads %s', async (_, body, expected) => expect(await readText(new Response(body), 5)).toEqual(expected));
