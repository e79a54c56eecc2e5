import type { ConnectorListRow, Persona } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { allFoldersOn, chatConnectorRows, folderIsOn, scopeSummary, scopeWith } from './chat-sources.ts';

const folders = ['Launch', 'Notes', 'Product'];

test.each([
  [null, 'Notes', false, ['Launch', 'Product'], 'All folders'],
  [['Launch', 'Product'], 'Notes', true, null, '2 folders'],
  [['Notes'], 'Notes', false, [], 'Notes'],
  // A folder that is on for something inside it is wholly on from then on.
  [['Launch/Reviewers'], 'Notes', true, ['Launch', 'Notes'], 'Launch/Reviewers'],
  [[], 'Notes', true, ['Notes'], 'No folders'],
])('%j, then %s %s: %j', (scope, folder, on, expected, summary) => {
  expect(scopeWith(scope, folders, folder, on)).toEqual(expected);
  expect(scopeSummary(scope)).toBe(summary);
});

test('a folder is on for what is chosen in it, but then not all are', () => {
  expect(folders.map((folder) => folderIsOn(['Launch/Reviewers'], folder))).toEqual([true, false, false]);
  expect(allFoldersOn(['Launch/Reviewers', 'Notes', 'Product'], folders)).toBe(false);
  expect(allFoldersOn(folders, folders)).toBe(true);
  expect(allFoldersOn([], [])).toBe(false);
});

test('the assistant has every connector that is signed in, others have their own', () => {
  const row = (id: string) => ({ connector: { id, name: id, transport: 'http' } }) as unknown as ConnectorListRow;
  const rows = [row('mail'), row('calendar'), row('off')];
  const connections = { mail: { connected: true }, calendar: { connected: true }, off: { connected: false } };
  const idsFor = (agent: object) => chatConnectorRows(agent as Persona, rows, connections).map(({ id }) => id);
  expect(idsFor({ id: 'agt_assistant' })).toEqual(['mail', 'calendar']);
  expect(idsFor({ id: 'agt_1', connectors: { calendar: 'read', off: 'read' } })).toEqual(['calendar']);
});
