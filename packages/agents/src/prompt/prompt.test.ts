/*
 * Checks the prompt texts by the phrases they must and must not hold: the system prompt for
 * different tools and roles, the memory block, the framing of events and the opening of recurring
 * work. Whole lines are compared where order matters, so rewording a prompt may mean changing the
 * constants below.
 */
import type { FiredEvent } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { expect, test } from 'vitest';
import { eventFraming } from './events.ts';
import { memoryBlock } from './memory-block.ts';
import { previousRunBlock, routineRunPrompt } from './recurring-work.ts';
import { systemPromptParts, type PromptOptions } from './system-prompt.ts';

/**
 * The spaces and the line break around the instructions are there to show that the prompt trims
 * them.
 */
const persona = { id: 'agt_a', instructions: '  You are Ada.\n' };
const CAREFUL = '- Keep edits focused.';
const READ_FIRST = '- Read a file before you edit it';
const PREFER = '- Prefer `edit_file`';
const ARTIFACTS = 'interactive artifacts';

// Tools that are not mentioned count as present, so an empty object has reading, writing and
// artifacts. The hint to prefer edit_file appears only when reading is off, and without writing
// the artifacts text goes too, even with artifacts set to true.
test.each([
  [{}, undefined, [CAREFUL, READ_FIRST, ARTIFACTS], [PREFER]],
  [{ read: false }, undefined, [CAREFUL, PREFER], [READ_FIRST]],
  [{ write: false, artifacts: true }, undefined, [], [CAREFUL, READ_FIRST, ARTIFACTS]],
  [{}, 'review' as const, ['review one thread'], [CAREFUL, ARTIFACTS]],
])('an agent with %j as %s is told of the tools it has', (tools, projectRole, has, lacks) => {
  const { core } = systemPromptParts({ ...persona, tools }, undefined, { projectRole, inProject: !!projectRole });
  expect(core).toMatch(/^You are Ada\.\n\n## Workspace rules\n- /);
  // Comparing the filtered list with an empty one makes a failure name the phrases at fault.
  expect(has.filter((text) => !core.includes(text))).toEqual([]);
  expect(lacks.filter((text) => core.includes(text))).toEqual([]);
});

// The id is the assistant's in each case, so only the trigger and the project decide; the first
// case also shows that a missing trigger passes.
test.each<[PromptOptions, boolean]>([
  [{ inProject: false }, true],
  [{ inProject: false, trigger: 'routine' }, false],
  [{ inProject: true, trigger: 'chat' }, false],
])('with %j the assistant builds agents: %s', (options, builds) => {
  const { core } = systemPromptParts({ ...persona, id: ASSISTANT_ID }, undefined, options);
  expect(core.includes('## Building an agent or a skill')).toBe(builds);
});

test('the memory block is a list of pointers', () => {
  const pricing = { name: 'Pricing', type: 'project', description: '' } as const;
  expect(memoryBlock([], false)).toBe('');
  expect(memoryBlock([], true)).toContain('You remember nothing yet.');
  expect(memoryBlock([pricing], false)).toMatch(/\n- Pricing \(project\): no description$/);
  expect(memoryBlock([pricing], true)).toContain('Keep this list true');
  // Empty rather than 'You remember nothing yet', so a reviewer is treated as one that may not
  // write memory.
  expect(systemPromptParts(persona, [], { inProject: true, projectRole: 'review' }).memory).toBe('');
});

const event = (kind: FiredEvent['event'], path: string, more: Partial<FiredEvent> = {}): FiredEvent => ({
  event: kind,
  at: '2026-01-01T00:00:00.000Z',
  path,
  ...more,
});
const scout = { kind: 'agent', id: 'agt_s', displayName: 'Scout' } as const;

// In the last case the finished task is not counted among the files, and its detail follows the
// whole list although it came between the two pages. Two folders are involved, so the count names
// none.
test.each([
  [
    [event('page.changed', 'Plans/a.md', { actor: scout }), event('page.created', 'Plans/b.md')],
    ['2 files changed in Plans/:', '- Plans/a.md (changed by Scout)', '- Plans/b.md (created on disk)'],
  ],
  [[event('page.deleted', 'a.md')], ['1 file changed:', '- a.md (deleted on disk)']],
  [
    [
      event('page.moved', 'A/a.md'),
      event('task.finished', '', { detail: 'The task is done.' }),
      event('page.changed', 'b.md'),
    ],
    ['2 files changed:', '- A/a.md (moved on disk)', '- b.md (changed on disk)', 'The task is done.'],
  ],
])('events open a run', (events, lines) => {
  expect(eventFraming(events, 'task').split('\n')).toEqual([
    'This run was started by an event for this task.',
    ...lines,
  ]);
});

test('recurring work opens with what it is and what the last run came to', () => {
  expect(routineRunPrompt({ memory: false }).split('\n')).toEqual([
    'This is your scheduled routine.',
    'Review your spaces and do the most useful next piece of your job, as your instructions describe it.',
    'If nothing needs doing, say so.',
  ]);
  // Events replace the sentence about the schedule.
  expect(routineRunPrompt({}, [event('page.changed', 'a.md')])).toMatch(
    /^This run was started by an event in your routine\.\n1 file/,
  );
  expect(previousRunBlock(undefined)).toBe('');
  // The s flag lets the dot cross line breaks, which the block has in its middle.
  expect(previousRunBlock({ at: 'yesterday', text: 'All quiet.' })).toMatch(
    /^Your previous run of this started yesterday .*\n\nAll quiet\.$/s,
  );
});
