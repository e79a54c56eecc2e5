// What an agent reaches by the paths that it names, with real links in a real folder.
import { mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { unmetCall } from '@corvelane/protocol/model/threads/tool-answers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorkplace, type Workplace } from '../../runtime/test/workplace.ts';
import type { Facts } from '../test/context-with.ts';
import { toolsAt } from '../test/tools-at.ts';

/**
 * The tests share one workspace and one folder outside it, so what a test leaves behind is there
 * for those after it.
 */
let place: Workplace;
let outside: string;
const at = (path: string): string => join(place.root, 'Data', path);

beforeAll(async () => {
  place = await openWorkplace();
  outside = await mkdtemp(join(tmpdir(), 'outside-'));
  await writeFile(join(outside, 'secret.md'), 'secret');
  for (const folder of ['.git', 'Notes', 'Private']) await mkdir(at(folder), { recursive: true });
  await writeFile(at('.git/config'), '[core]');
  await writeFile(at('Notes/Plan.md'), 'plan');
  await writeFile(at('Private/Diary.md'), 'diary');
  await writeFile(at('Private/Drawing.excalidraw'), '{}');
  // The first three links have absolute targets outside the workspace. The relative ones below
  // start from the folder that holds the link: `../Private` from Notes is Data/Private, and
  // `../../Team` is the Team folder beside Data.
  await symlink(outside, at('Notes/out'));
  await symlink(join(outside, 'secret.md'), at('Notes/secret.md'));
  // The target does not exist, so a check that only follows links to existing files would miss it,
  // and a write would create the file outside.
  await symlink(join(outside, 'not there yet.md'), at('Notes/dangling.md'));
  await symlink('../Private', at('Notes/in'));
  await symlink('../.git', at('Notes/repository'));
  await symlink('../../Team', at('Notes/team'));
});
afterAll(async () => {
  await place.close();
  await rm(outside, { recursive: true });
});

/**
 * CLOSED is the answer when the path looks harmless and only its link leads astray; HIDDEN is the
 * answer when the name alone is reason enough.
 */
const CLOSED = /^Access denied: a link leads from /;
const HIDDEN = /^Refused: .* Hidden files and folders are for the person alone\./;
const inNotes: Facts = { persona: { trusted: true, spaces: ['Notes'] } };
const everywhere: Facts = { persona: { trusted: true } };
/**
 * This agent has no spaces of its own here; the folder limit alone holds it to Notes.
 */
const onlyNotes: Facts = { persona: { trusted: true }, scopeFolders: ['Notes'] };

/**
 * The ways to change a path. `move` stands here twice, because taking a file away changes its
 * place as much as putting one there.
 */
const into = (path: string): [string, object][] => [
  ['write_file', { path, content: 'x' }],
  ['write_file', { path, content: 'x', append: true }],
  ['edit_file', { path, old_text: 's', new_text: 'x' }],
  ['copy_lines', { from: 'Notes/Plan.md', to: path }],
  ['move', { from: path, to: 'Notes/Taken.md' }],
  ['move', { from: 'Notes/Plan.md', to: path }],
  ['delete_file', { path }],
  ['create_folder', { path }],
];
/**
 * Copying and history count as reading: both would carry the text to where the agent may see it.
 */
const outOf = (path: string): [string, object][] => [
  ['read_file', { path }],
  ['copy_lines', { from: path, to: 'Notes/Copy.md' }],
  ['read_history', { path }],
];

// Trusted agents without spaces take most rows, so neither missing trust nor spaces can explain
// those refusals. `Notes/repository/config` has nothing hidden in its name, which is why it
// expects CLOSED and not HIDDEN. The agents' settings are tried for changes only, since reading
// them by name is allowed.
test.each<[string, Facts, RegExp, [string, object][]]>([
  ['hidden files', everywhere, HIDDEN, [...into('.git/config'), ...into('Notes/.env'), ...into('.git/hooks/x')]],
  ['hidden files behind a link', everywhere, CLOSED, into('Notes/repository/config')],
  ['a folder outside', everywhere, CLOSED, [...into('Notes/out/secret.md'), ...outOf('Notes/out/secret.md')]],
  ['a new file outside', everywhere, CLOSED, [...into('Notes/out/a/new.md'), ...into('Notes/dangling.md')]],
  ['a file outside', everywhere, CLOSED, [...into('Notes/secret.md'), ...outOf('Notes/secret.md')]],
  ['what the spaces leave out', inNotes, CLOSED, [...into('Notes/in/Diary.md'), ...outOf('Notes/in/Diary.md')]],
  ['what the folder limit leaves out', onlyNotes, CLOSED, outOf('Notes/in/Diary.md')],
  ['the settings of agents', everywhere, CLOSED, into('Notes/team/Agents/Scout.md')],
  [
    'a canvas elsewhere',
    inNotes,
    CLOSED,
    [
      ['read_canvas', { path: 'Notes/in/Drawing.excalidraw' }],
      ['edit_canvas', { path: 'Notes/in/Drawing.excalidraw', ops: [] }],
    ],
  ],
])('no tool reaches %s', async (_, facts, refusal, calls) => {
  const { use } = toolsAt(place, facts);
  for (const [name, input] of calls) {
    const answer = await use(name, input);
    // Some tools answer with plain text, others with an object that carries the text as `message`.
    const said = typeof answer === 'string' ? answer : (answer as { message: string }).message;
    expect(said, `${name} ${JSON.stringify(input)}`).toMatch(refusal);
    // `unmetCall` has to recognise the answer as a refusal and give back the same text.
    expect(unmetCall(name, answer), name).toBe(said);
  }
  // A refusal in words proves little if the disk has changed, so the disk is checked after all
  // calls. Taken and Copy are the names that `move` and `copy_lines` would have left in Notes.
  expect(await readdir(outside)).toEqual(['secret.md']);
  expect(await readFile(at('.git/config'), 'utf8')).toBe('[core]');
  expect((await readdir(at('Notes'))).filter((name) => /Taken|Copy|env/.test(name))).toEqual([]);
});

// The link is the same as in the table above, but this agent may read Private. It is therefore
// told the real path instead of being denied, and that path then works.
test('an agent that may reach the place itself is told its own path', async () => {
  const { use } = toolsAt(place, everywhere);
  expect(await use('read_file', { path: 'Notes/in/Diary.md' })).toBe(
    'Notes/in/Diary.md is reached through a link. Use its own path: Private/Diary.md.',
  );
  expect(await use('read_file', { path: 'Private/Diary.md' })).toBe('diary');
});

test('nothing is kept under a second spelling of its path', async () => {
  const { use } = toolsAt(place, inNotes);
  // The two lists use different spellings, a leading slash alone and a doubled one inside as well;
  // the pattern accepts both and echoes the path as it was written.
  for (const [name, input] of [...into('/Notes/New.md'), ...outOf('/Notes//New.md')]) {
    const answer = await use(name, input);
    const tells = expect(answer, `${name} ${JSON.stringify(input)}`);
    tells.toMatch(/^\/Notes\/+New\.md has a slash too many\. Use its own path: Notes\/New\.md\.$/);
    expect(unmetCall(name, answer), name).toBe(answer);
  }
  // A listing keeps nothing under its prefix, so here the extra slash does no harm.
  expect(await use('list_files', { prefix: '/Notes/' })).toContain('Notes/Plan.md');
  expect(await readdir(at('Notes'))).not.toContain('New.md');
});

test('what was proposed is not carried out when a link stands there by then', async () => {
  // The order matters: the change is proposed while Later is a real folder, and only then does a
  // link take its place. Applying it must look at the links anew, or the text would land in
  // secret.md outside.
  await mkdir(at('Later'));
  await toolsAt(place).use('write_file', { path: 'Later/secret.md', content: 'changed' });
  await rename(at('Later'), at('Before'));
  await symlink(outside, at('Later'));
  // The calls before this ran for trusted agents, whose changes do not wait, so the first pending
  // checkpoint is the one proposed here.
  const { checkpoints } = await place.client['checkpoint.list']({ status: 'pending' });
  await expect(place.client['checkpoint.apply']({ id: checkpoints[0]!.id })).rejects.toThrow(
    'A link leads from Later/secret.md to another place',
  );
  expect(await readFile(join(outside, 'secret.md'), 'utf8')).toBe('secret');
});
