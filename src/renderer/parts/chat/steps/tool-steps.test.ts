import { expect, test } from 'vitest';
import { formatClock, ledgerSummary, type ReviewState, statusOf } from './ledger-steps.ts';
import { answeredQuestion } from './answered-question.ts';
import type { LedgerStep } from './step-blocks.ts';
import { hasInput, shownSettingsSection, toolStepIcon, toolStepLabel, toolStepTarget } from './tool-steps.ts';
import type { ToolItem } from '../transcript/transcript-model.ts';

const call = (name: string, input: object = {}, more: Partial<ToolItem> = {}): ToolItem => ({
  kind: 'tool',
  name,
  state: 'done',
  input: JSON.stringify(input),
  output: '',
  errorText: '',
  ...more,
});
const searched = (action: object) => call('web_search', {}, { output: JSON.stringify({ action }) });

test.each([
  [call('read_file', { path: 'a.md' }), 'Reading', 'a.md'],
  [call('move', { to: 'c', from: 'b' }), 'Moving', 'b'],
  [call('copy_lines'), 'Copy lines', ''],
  [call('___'), '___', ''],
  [call('constructor'), 'Constructor', ''],
  [call('notes__find', { query: 'x' }), 'Using Team notes', ''],
  [call('gone__find'), 'Using gone', ''],
  [call('external:think'), 'Thinking', ''],
  [call('external:whistle'), 'Working', ''],
  [call('external:read', { title: 'a'.repeat(80), path: 'x' }), 'a'.repeat(80), ''],
  [call('external:read', { title: 'a'.repeat(81) }), `${'a'.repeat(79)}…`, ''],
  [searched({ type: 'search', queries: ['lamps'] }), 'Searching the web', 'lamps'],
  [searched({ type: 'openPage', url: 'https://a.example' }), 'Reading a web page', 'https://a.example'],
  [searched({ type: 'findInPage', pattern: 'dusk', url: null }), 'Searching a web page', 'dusk'],
])('%o reads "%s %s"', (tool, label, target) => {
  expect(toolStepLabel(tool, (slug) => (slug === 'notes' ? 'Team notes' : undefined))).toBe(label);
  expect(toolStepTarget(tool)).toBe(target);
});

test('icons, input and the settings that a step points to', () => {
  expect(['external:read', 'bash', 'notes__find'].map(toolStepIcon)).toEqual([
    'lucideBot',
    'lucideTerminal',
    'lucideWrench',
  ]);
  expect([hasInput(call('a')), hasInput(call('a', { b: 1 }))]).toEqual([false, true]);
  const output = JSON.stringify({ status: 'shown', section: 'providers', message: 'Here.' });
  expect(shownSettingsSection(call('show_settings', {}, { output }))).toBe('providers');
  expect(shownSettingsSection(call('show_settings', {}, { output, state: 'running' }))).toBeNull();
  expect(shownSettingsSection(call('show_settings', {}, { output: 'Not now.' }))).toBeNull();
});

const step = (tool: ToolItem): LedgerStep => ({ kind: 'tool', tool });

test.each([
  ['done', null, false, 'done'],
  ['done', 'pending', false, 'review'],
  ['error', 'applied', false, 'applied'],
  ['error', null, false, 'failed'],
  ['denied', null, false, 'rejected'],
  ['approval', null, false, 'review'],
  ['approval', 'rejected', false, 'rejected'],
  ['running', null, true, 'running'],
  ['running', null, false, 'unreported'],
] as const)('a call that is %s, its change %s, live %s: %s', (state, review, isLive, status) => {
  expect(statusOf(step(call('edit_file', {}, { state })), isLive, () => review)).toBe(status);
});

test('a ledger sums up its steps', () => {
  const steps = [
    step(call('read_file')),
    step(call('read_file', {}, { state: 'error' })),
    step(call('write_file')),
    { kind: 'reasoning', text: 'hm' } as const,
  ];
  const reviewOf = ({ name }: ToolItem): ReviewState | null => (name === 'write_file' ? 'pending' : null);
  expect(ledgerSummary(steps, reviewOf)).toEqual({
    count: 4,
    icons: ['lucideFileText', 'lucidePencil', 'lucideLightbulb'],
    needsReview: 1,
    failed: 1,
  });
});

test.each([
  [-5, '0:00'],
  [65_000, '1:05'],
  [3_599_999, '59:59'],
  [3_725_000, '1:02:05'],
])('%i ms run as %s', (ms, text) => {
  expect(formatClock(ms)).toBe(text);
});

test('of what an agent asked, only what was answered counts as settled', () => {
  const asked = (question: string, more: Partial<ToolItem>): LedgerStep => ({
    kind: 'tool',
    tool: call('ask_user', { question }, more),
  });
  const steps = [
    asked('Oak?', { output: 'Yes' }),
    asked('Elm?', { state: 'denied' }),
    asked('Ash?', { state: 'approval' }),
  ];
  expect(steps.map(answeredQuestion)).toEqual([{ question: 'Oak?', answer: 'Yes' }, null, null]);
});
