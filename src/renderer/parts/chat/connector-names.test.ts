import type { Connector } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { questionText } from './connector-names.ts';

const rows = [
  { id: 'cnx_1a2b', name: 'Team notes' },
  { id: 'cnx_3c4d', name: 'Склад' },
].map(({ id, name }) => ({ connector: { id, name } as Connector, path: '', name, problem: null }));

test.each([
  ['team_notes__add', 'Team notes wants to run add.'],
  ['cnx_3c4d__find_all', 'Склад wants to run find_all.'],
  ['gone__add', 'As the engine words it.'],
])('who wants to run %s is told by name', (toolName, told) => {
  const asked = { id: 'a', toolCallId: 'a', question: 'As the engine words it.', options: [], toolName };
  expect(questionText({ connectors: () => rows } as never, { ...asked, kind: 'connector' })).toBe(told);
});
