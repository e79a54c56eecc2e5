import type { Persona } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { agentTint } from '../../ui/agents/agent-identity.ts';
import { folderMarks, unreadMarks } from './unread-marks.ts';

const now = Date.parse('2026-03-03T12:00:00Z');
const changed = (path: string, id: string, at: string, displayName?: string) => ({
  path,
  by: { kind: 'agent', id, ...(displayName !== undefined && { displayName }) } as const,
  at: `2026-03-03T${at}:00Z`,
});
const unread = [
  changed('a/b/c.md', 'quill', '11:59'),
  changed('a/d.md', 'agt_1', '11:00'),
  changed('e.md', 'thr_2', '12:00', 'Ida'),
];
const personas = [{ id: 'quill', name: 'Quill', color: '#123456' }] as Persona[];

test('marks name who changed a page, and when', () => {
  const marks = unreadMarks(unread, personas, now);
  expect(marks.get('a/b/c.md')).toEqual({ tint: '#123456', tooltip: 'Changed by Quill 1m ago' });
  expect(marks.get('a/d.md')).toEqual({ tint: agentTint('agt_1'), tooltip: 'Changed by a deleted agent 1h ago' });
  expect(marks.get('e.md')?.tooltip).toBe('Changed by Ida just now');
});

test('a folder takes the latest mark from within', () => {
  const marks = unreadMarks(unread, personas, now);
  expect([...folderMarks(unread, marks)]).toEqual([
    ['a', marks.get('a/b/c.md')],
    ['a/b', marks.get('a/b/c.md')],
  ]);
});
