import type { Persona } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { type AgentEdits, agentNameProblem, BLANK_AGENT, formOf, patchOf, pathFor } from './agent-form.ts';

const persona = (fields: Partial<Persona>): Persona => ({
  id: 'agt_a',
  name: 'Writer',
  path: 'team:Agents/Writer.md',
  instructions: 'Write.',
  spaces: [],
  trusted: false,
  skills: [],
  ...fields,
});
const patchFor = (edits: AgentEdits, saved = persona({})) => patchOf({ ...formOf(saved, false), ...edits }, edits);

test.each<[AgentEdits, object]>([
  [{ name: 'Quill' }, {}],
  [
    { role: ' Writes ', icon: null },
    { role: 'Writes', icon: null },
  ],
  [
    { budgetUsd: '2.5', monthlyBudgetUsd: '0' },
    { budgetUsd: 2.5, monthlyBudgetUsd: null },
  ],
  [
    { budgetUsd: '-3', timeoutMinutes: '' },
    { budgetUsd: null, timeoutMinutes: null },
  ],
  [{ maxSteps: '0.4' }, { maxSteps: 1 }],
  [{ maxSteps: '2.5' }, { maxSteps: 3 }],
  [{ worksAlone: true }, {}],
  [{ schedule: '0 8 * * 1' }, { routine: { schedule: '0 8 * * 1' } }],
])('of the page only what was changed is written: %j', (edits, patch) => expect(patchFor(edits)).toEqual(patch));

test('a routine goes when nothing is left that starts it', () => {
  const saved = persona({ routine: { schedule: '0 8 * * 1', on: [{ event: 'page.created' }] } });
  expect(patchFor({ schedule: '' }, saved)).toEqual({ routine: { on: [{ event: 'page.created' }] } });
  expect(patchFor({ schedule: '', events: [] }, saved)).toEqual({ routine: null });
});

test.each([
  ['', 'workspace', 'An agent needs a name.'],
  [' ... ', 'workspace', 'An agent needs a name.'],
  ['writer', 'workspace', 'An agent named writer already exists.'],
  ['Writer', 'personal', null],
  ['Editor', 'workspace', null],
] as const)('a new agent called “%s” for the %s: %s', (name, scope, problem) => {
  expect(agentNameProblem({ ...BLANK_AGENT, name, scope }, 'new', [persona({})])).toBe(problem);
});

test('a page stays where it is unless its agent gets another name', () => {
  const names = ['Writer', ' Writer ', '', 'A/B'];
  const [same, file] = ['team:Agents/Writer.md', 'team:Agents/A B.md'];
  expect(names.map((name) => pathFor(persona({}), name))).toEqual([same, same, same, file]);
});
