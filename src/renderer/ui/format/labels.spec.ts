/*
 * Pins the labels of models, run states and occurrences. Each model row sends one reference
 * through the full label, the short label and the program name, with two small catalogs as the
 * source of names.
 */
import { occurrenceStatusLabel, runStartedText, runStatusLabel } from './labels.ts';
import { modelLabel, programName, shortModelLabel } from './model-labels.ts';

const catalogs = [
  { providerId: 'codex', label: 'Codex', models: [{ id: 'gpt-5', label: 'GPT-5' }] },
  { providerId: 'anthropic', label: 'Anthropic', models: [{ id: 'claude-sonnet-4', label: 'Claude Sonnet 4' }] },
];

// `codex:other` is in no catalog and falls back to its id; `anthropic:a:b` is cut at the first
// colon only.
test.each([
  ['anthropic:claude-sonnet-4', 'claude-sonnet-4', 'Sonnet 4', ''],
  ['anthropic:a:b', 'a:b', 'a:b', ''],
  ['codex:gpt-5', 'Codex · GPT-5', 'GPT-5', 'Codex'],
  ['codex:other', 'Codex · other', 'other', 'Codex'],
  ['claude-agent:default', 'Claude Agent', 'Claude Agent', 'Claude Code'],
  ['bare', 'bare', 'bare', ''],
  ['openai:', '', 'openai:', ''],
])('the model %s reads "%s", on a small button "%s"', (ref, label, short, program) => {
  expect([modelLabel(ref, catalogs), shortModelLabel(ref, catalogs), programName(ref)]).toEqual([
    label,
    short,
    program,
  ]);
});

test('only listed states have a label', () => {
  // Plain objects inherit `constructor`, which must not pass for a label.
  expect([runStatusLabel('cancelled'), occurrenceStatusLabel('waiting'), runStatusLabel('constructor')]).toEqual([
    'Canceled',
    'Waiting',
    undefined,
  ]);
  expect([runStartedText('Routine', 'cloud'), runStartedText('Plan', 'device')]).toEqual([
    'Routine started in the cloud.',
    'Plan started.',
  ]);
});
