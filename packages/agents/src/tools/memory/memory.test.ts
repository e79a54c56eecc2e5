/*
 * Runs the memory tools against one workplace that all tests here share, and checks both their
 * answers and the pages they leave. The first test expects an empty memory, so it has to come
 * before those that leave pages behind. Turns differ by the sources they have drawn on and the
 * folders they are limited to, which decides what they see.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorkplace, type Workplace } from '../../runtime/test/workplace.ts';
import { toolsAt } from '../test/tools-at.ts';

let place: Workplace;
beforeAll(async () => void (place = await openWorkplace()));
afterAll(() => place.close());

const note = { description: 'What it is', type: 'project', note: 'First.' };
const FOLDER = 'team:Agents/memory/agt_a';
/**
 * Reads the page past the tools, so a test also sees what a limited turn is not shown.
 */
const textOf = async (name: string) => (await place.client['page.read']({ path: `${FOLDER}/${name}.md` })).markdown;

test('a memory is kept with what it was learned from, corrected and forgotten', async () => {
  const { use } = toolsAt(place, { sources: new Set(['Notes']) });
  expect(await use('read_memory')).toBe('You have no memories yet.');
  expect(await use('write_memory', { ...note, name: ' ..: ' })).toBe(
    '" ..: " cannot be a memory name. Use plain words.',
  );
  expect(await use('write_memory', { ...note, name: 'Who: pays?' })).toBe(
    'Remembered "Who pays". It took effect at once.',
  );
  // The backreference demands the same day for created and updated, and ten characters leave no
  // room for a time.
  expect(await textOf('Who pays')).toMatch(
    /^---\ndescription: What it is\ntype: project\ncreated: (\S{10})\nupdated: \1\noriginRunId: run\nsources:\n {2}- Notes\n---\n\nFirst\.\n$/,
  );
  // The name differs in case from the kept one, which the lookup ignores.
  const edit = (old_text: string) => use('edit_memory', { name: 'who PAYS', old_text, new_text: 'Ada' });
  expect(await edit('Bob')).toBe('That text is not in "Who pays". Read it first. It says:\n\nFirst.');
  expect(await edit('First')).toBe('Corrected "Who pays". It took effect at once.');
  expect(await use('read_memory', { name: 'x' })).toBe(
    'No memory called "x". You remember:\n- Who pays (project): What it is',
  );
  expect(await use('forget_memory', { name: 'Who pays' })).toBe('Forgot "Who pays". It took effect at once.');
  expect(await use('forget_memory', { name: 'Who pays' })).toBe('No memory called "Who pays".');
});

test('a memory that a turn may not see is neither shown nor overwritten', async () => {
  const learned = toolsAt(place, { sources: new Set(['Private']) });
  await learned.use('write_memory', { ...note, name: 'Salary', note: 'A lot.' });
  const limited = toolsAt(place, { scopeFolders: ['Public'] });
  expect(await limited.use('read_memory')).toBe('You have no memories yet.');
  // "Salary" is hidden from this turn but still holds its name, so the new page gets a number.
  expect(await limited.use('write_memory', { ...note, name: 'salary' })).toMatch(/^Remembered "salary 2"\./);
  expect(await textOf('Salary')).toContain('A lot.');
  // The turn that sees the entry rewrites it, and the page keeps its first spelling.
  expect(await learned.use('write_memory', { ...note, name: 'SALARY' })).toMatch(/^Rewrote "Salary"\./);
  expect(await textOf('Salary')).toContain('- Private');
});

test('nothing is kept where the person has no folder for it', async () => {
  // Only the list is replaced. Pages still go to the real client, so the last check would find a
  // page written in spite of the refusal.
  const client = {
    ...place.client,
    'memory.list': async () => ({ memories: [], folder: FOLDER, refusal: 'no_personal_folder' as const }),
  };
  const answer = await toolsAt({ client }).use('write_memory', { ...note, name: 'Lost' });
  expect(answer).toMatch(/^Nothing was kept:/);
  await expect(textOf('Lost')).rejects.toThrow('file not found');
});

test('a memory that is corrected in several places at once keeps each correction', async () => {
  const { use } = toolsAt(place);
  const words = ['One', 'Two', 'Three', 'Four'];
  await use('write_memory', { ...note, name: 'Numbers', note: words.join(', ') });
  // The four edits start together on one page, each with its own word. All four capitals in the
  // result show that none wrote over another.
  const answers = await Promise.all(
    words.map((old_text) => use('edit_memory', { name: 'Numbers', old_text, new_text: old_text.toUpperCase() })),
  );
  expect(answers).toEqual(words.map(() => 'Corrected "Numbers". It took effect at once.'));
  expect(await textOf('Numbers')).toContain('ONE, TWO, THREE, FOUR');
});
