/*
 * Checks how a template bundle on disk becomes an install plan: which bundles and settings are
 * refused, which names and folders the plan chooses, and what it tells the person. Each test
 * writes a small valid bundle with changes into a temporary folder, then runs `prepareInstall` on
 * it against a workspace view that lives in memory. Nothing is installed, so the tests compare the
 * plan, its preview and the artifact grants worked out from it.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TemplateSettings } from '@corvelane/protocol/model/plugins/templates';
import { ARTIFACT_SCRIPT_BLOCK } from '@corvelane/protocol/util/artifact-script/block';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { withArtifactGrants } from './install-record.ts';
import type { InstallPlan, Resume } from './install-plan.ts';
import { prepareInstall, type PreparedInstall } from './prepare-install.ts';
import { readBundle } from './read-bundle.ts';
import { locatorIn, type WorkspaceView } from './workspace-view.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'template-'));
});
// Removing a folder recursively deletes a symbolic link itself and not what it points to, which
// the test that links `/etc` relies on.
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The first run names Scribe, so the agent file that `write` adds by default has to be there for
 * the bundle to be accepted.
 */
const manifest = {
  formatVersion: 1,
  id: 'notes',
  name: 'Notes',
  version: '1.0.0',
  summary: 'Notes that write themselves.',
  category: 'first-week',
  destination: 'folder',
  schedules: 'shown',
  firstRun: { agent: 'Scribe', message: 'Begin in {{destination}}.' },
  author: 'Ada',
};
/**
 * The steps heading is in capitals and on the third level, so every accepted bundle here also
 * shows that neither case nor level matters. Both steps start in bold, as the check demands.
 */
const README = '# Notes\n\nWrite less.\n\n### HOW IT WORKS\n\n1. **Connect** your inbox.\n2. **Wait.**\n';
const SCRIBE = '---\nrole: Writes\n---\nWrite.\n';

type Files = Readonly<Record<string, string | null>>;

/** The smallest template there can be, with changes. Null leaves a file out. */
function write(changes: Files = {}, more: object = {}): void {
  // `more` overrides manifest fields, while `changes` is spread last below and so can replace or
  // drop whole files, even `template.json`.
  const usual = { 'template.json': JSON.stringify({ ...manifest, ...more }), 'README.md': README };
  for (const [path, text] of Object.entries({ ...usual, 'Team/Agents/Scribe.md': SCRIBE, ...changes })) {
    if (text === null) continue;
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
}

/** A workspace that holds these files, agents and tasks. */
const workspace = ({
  files = [],
  agents = [],
  tasks = [],
}: Partial<Record<'files' | 'agents' | 'tasks', string[]>>) => {
  // Adds every parent of a file: `NEW/Notes/plan.md` gives `NEW`, `NEW/Notes` and the file itself.
  // Without them the folders could not be found as existing ones.
  const paths = files.flatMap((path) => path.split('/').map((_, at, names) => names.slice(0, at + 1).join('/')));
  // Files in one folder repeat their parents, so the set keeps each entry from being listed twice.
  // Entries carry only a `path`, hence the cast.
  const readDir = (parent = ''): Promise<never[]> =>
    Promise.resolve([...new Set(paths)].filter((path) => parentOf(path) === parent).map((path) => ({ path }) as never));
  const view: WorkspaceView = {
    locate: locatorIn({ readDir }),
    exists: (path) => Promise.resolve(paths.includes(path)),
    personaNames: () => Promise.resolve(agents),
    tasks: () => Promise.resolve(tasks.map((name) => ({ name, enabled: true }))),
    // The one skill that the workspace has. An agent that asks for `known` and `guide` is
    // therefore refused for `guide` alone.
    skillKeys: () => Promise.resolve(['known']),
    connectors: () => Promise.resolve([]),
  };
  return view;
};
/**
 * A top-level path has the parent `''`, but `team:Agents` has `team:`, so the team's pages form a
 * root of their own and do not show up among the workspace's folders.
 */
const parentOf = (path: string): string => /^(.*)\//.exec(path)?.[1] ?? (path.startsWith('team:') ? 'team:' : '');

const usual: TemplateSettings = { destination: 'New', asks: {} };
const prepare = (view = workspace({}), settings = usual, incomplete?: Resume): Promise<PreparedInstall> => {
  // The earlier record counts only with `incomplete`, and its folder is `New`, the same as the
  // usual destination. A test that passes another destination thus leaves the cut-short install
  // behind.
  const before = { id: 'notes', version: '1.0.0', folder: 'New', incomplete } as never;
  return prepareInstall(folder, { settings, view, records: incomplete ? { notes: before } : {} });
};

/**
 * Joins the pieces at run time, so this source holds no text that matches the secret patterns.
 * Twenty characters after the prefix are just enough for the OpenAI and bearer patterns.
 */
const key = (...parts: string[]): string => parts.join('');
/**
 * `head` comes before the artifact's own script, which lets a case put the shared script block
 * first, behind another script, or inside a comment.
 */
const board = (head: string, script = ''): string => `<!doctype html>${head}<script>${script}</script>`;
const asks = [{ key: 'team', label: 'Who?', kind: 'list' }];
const LIST = 'README.md has no "How it works" numbered list.';

// Each row gives a part of the expected message, the files to change and, if needed, manifest
// fields to change. Several problems come back in one message, as the empty README shows with its
// three sentences. The README of 300,000 brackets is above the limit of 262,144 bytes.
test.each<[sentence: string, changes: Files, more?: object]>([
  ['template.json is missing.', { 'template.json': null }],
  ['template.json is not valid JSON.', { 'template.json': '{' }],
  ['template.json: schedules must be shown.', {}, { schedules: 'hidden' }],
  ['README.md is missing.', { 'README.md': null }],
  [`README.md has no title heading. README.md has no headline paragraph under its title. ${LIST}`, { 'README.md': '' }],
  ['README.md has no headline paragraph under its title.', { 'README.md': '# How it works\n\n1. **Go.**\n' }],
  ['a "How it works" step that does not start with a bold', { 'README.md': README.replace('**Wait.**', 'Wait.') }],
  ['README.md is over 256 KiB.', { 'README.md': '['.repeat(300_000) }],
  ['Team/Agents/Helpers/Scout.md is not a place a template can write.', { 'Team/Agents/Helpers/Scout.md': SCRIBE }],
  ['Team/Skills/a.md is not a place a template can write.', { 'Team/Skills/a.md': '' }],
  ['Data/con.md: the workspace cannot store the name “con.md”.', { 'Data/con.md': '' }],
  [
    'Data/A.md has an id, and a template holds none. template.json asks for team, which no file uses.',
    { 'Data/A.md': '---\nid: x\n---\n' },
    { asks },
  ],
  ['Data/a.json holds what looks like an OpenAI key.', { 'Data/a.json': key('sk', '-', 'a'.repeat(20)) }],
  ['Data/A.md holds what looks like a bearer token.', { 'Data/A.md': key('Bearer', ' ', 'a'.repeat(20)) }],
  ['frontmatter that is not valid YAML', { 'Team/Agents/Scribe.md': '---\na: [\n---\n' }],
  ['uses a task field a template cannot carry: runAfter', { 'Team/Templates/A.md': '---\nrunAfter: x\n---\n' }],
  ['Team/Tasks/A.md has no usable schedule: soon.', { 'Team/Tasks/A.md': '---\nschedule: soon\n---\n' }],
  ['Team/Skills/a has no SKILL.md with a name and a description.', { 'Team/Skills/a/run.py': '' }],
  ['names the skill guide, which neither', { 'Team/Agents/Scribe.md': '---\nskills: [known, guide]\n---\n' }],
  [
    'switches on gmail, which the template neither',
    { 'Team/Agents/Scribe.md': '---\nconnectors: {gmail: read}\n---\n' },
  ],
  ['Data/A.excalidraw is not a valid canvas.', { 'Data/A.excalidraw': '{}' }],
  ['names the artifact A.html, which is not in Data/.', {}, { artifact: 'A.html' }],
  ['names Ada for the first run, which is not an agent', {}, { firstRun: { agent: 'Ada', message: 'Go' } }],
  ['names the cover a.png, which is missing.', {}, { cover: 'a.png' }],
  ['calls cvl.write in its own script', { 'Data/A.html': board('', 'cvl . write()') }],
  ['where it does not run first', { 'Data/A.html': board('<script>1</script>' + ARTIFACT_SCRIPT_BLOCK) }],
  ['where it does not run first', { 'Data/A.html': `<!-- ${ARTIFACT_SCRIPT_BLOCK} -->` }],
  ['differs from version 1', { 'Data/A.html': board(ARTIFACT_SCRIPT_BLOCK.replace('use strict', '')) }],
  ['Data/A.md uses {{team}}, which no ask provides.', { 'Data/A.md': '{{team}} {{destination}}' }],
])('a bundle is refused: %s', async (sentence, changes, more) => {
  write(changes, more);
  await expect(prepare()).rejects.toMatchObject({
    code: 'template_invalid',
    message: expect.stringContaining(sentence) as string,
  });
});

test('a bundle may hold much, but nothing hidden, built or linked, and no folder of somebody’s videos', async () => {
  const script = `<script src="a.js"></script>${ARTIFACT_SCRIPT_BLOCK}`;
  // The name `task-list-with-a-long-name` contains `sk-` and enough characters after it to pass
  // for a key, but the letter before `sk-` rules that out. The script with a `src` may stand
  // before the shared block, unlike the inline one in the refused case.
  write({ 'Data/A.html': board(script), 'Data/dist/a.js': '', '.git/x': '', 'Data/task-list-with-a-long-name.md': '' });
  symlinkSync('/etc', join(folder, 'Data/etc'));
  const { files, folders } = await readBundle(folder);
  expect([files.map(({ path }) => path), folders]).toEqual([
    ['Data/A.html', 'Data/task-list-with-a-long-name.md', 'Team/Agents/Scribe.md'],
    [],
  ]);
  await prepare();

  writeFileSync(join(folder, 'Data/film.mp4'), '');
  // Stretches the empty file to 20 GiB without writing any content; the file has to exist before
  // it can be stretched.
  truncateSync(join(folder, 'Data/film.mp4'), 20 * 1024 ** 3);
  await expect(prepare()).rejects.toThrow('That folder holds more than 25 MiB.');
  // The film has to go first, or the size limit would be reported in place of the number of files.
  rmSync(join(folder, 'Data/film.mp4'));
  // These 1000 files come on top of the ones written above, which takes the folder over the limit.
  for (let file = 0; file < 1000; file += 1) writeFileSync(join(folder, `Data/${file}.txt`), '');
  await expect(prepare()).rejects.toThrow('That folder has more than 1000 files.');
});

test.each([
  ['', 'destination needs a folder name.'],
  ["Ada's", 'destination cannot contain quotes.'],
  ['a/b', 'destination must be one folder name, not a path.'],
  ['..', 'destination must be one folder name, not a path.'],
  ['New', 'asks.team must be a list.'],
])('an install into %j is refused: %s', async (destination, sentence) => {
  // The page uses `{{team}}` because an ask that no file uses would get the bundle itself refused.
  // Every row answers the list ask with plain text, yet the first four expect the destination's
  // sentence alone, so a bad destination is reported by itself.
  write({ 'Data/A.md': '{{team}}' }, { asks });
  await expect(prepare(workspace({}), { destination, asks: { team: 'Ada' } })).rejects.toMatchObject({
    code: 'template_settings_invalid',
    message: sentence,
  });
});

/**
 * One line per write, such as `agent Scribe renamed Scribe 3`; `as` drops out when the name did
 * not change.
 */
const shown = ({ preview }: InstallPlan): string[] =>
  preview.writes.map(({ kind, target, outcome, as }) => [kind, target, outcome, as].filter(Boolean).join(' '));
/**
 * Gives an empty string both when no write has that target and when its action carries no bytes,
 * as with a folder or a task.
 */
const textAt = ({ writes }: InstallPlan, wanted: string): string => {
  const action = writes.find(({ shown: { target } }) => target === wanted)?.action;
  return action && 'bytes' in action ? Buffer.from(action.bytes).toString('utf8') : '';
};

test('what is there keeps its place, and what comes takes a free name', async () => {
  write({
    'Data/notes/Plan.md': 'In {{destination}}',
    'Team/Agents/scribe.md': SCRIBE,
    'Team/Tasks/Weekly.md': '---\nagent: Scribe\nschedule: 0 8 * * 1\n---\nLook.\n',
  });
  // The page `Scribe 2.md` is no agent but still blocks that name. `Scribe` is taken and `Scribe
  // 2` blocked, so the first agent becomes `Scribe 3`; the second, which differs only in case,
  // must then go on to `scribe 4`.
  const files = ['NEW/Notes/plan.md', 'team:Agents/Scribe 2.md'];
  const view = workspace({ files, agents: ['Scribe'], tasks: ['weekly'] });
  const { plan } = await prepare(view);
  expect(shown(plan)).toEqual([
    'folder NEW keeps',
    'folder NEW/Notes keeps',
    'page NEW/Notes/plan.md keeps',
    'agent Scribe renamed Scribe 3',
    'agent scribe renamed scribe 4',
    'task Weekly renamed Weekly 2',
  ]);
  // The destination takes the workspace's spelling, `NEW` and not `New`, and is filled in with a
  // slash at its end.
  expect(textAt(plan, 'NEW/Notes/plan.md')).toBe('In NEW/');
  // The task is the last write, and its agent follows the new name. With the old one it would run
  // the `Scribe` that was there before.
  expect(plan.writes.at(-1)!.action).toMatchObject({ task: { agent: 'Scribe 3', prompt: 'Look.' } });

  // The first try made `Scribe 2` and `Weekly 2` but had not yet made `scribe 3`, although its
  // record names it. So the second run keeps the first two and creates the third under the name it
  // was promised.
  const begun = { agents: ['Scribe 2', 'scribe 3'], tasks: ['Weekly 2'] };
  const half = workspace({ files: [], agents: ['Scribe', 'Scribe 2'], tasks: ['weekly', 'Weekly 2'] });
  const { plan: again } = await prepare(half, usual, begun);
  // Skips the two folders and the page, which come first.
  expect(shown(again).slice(3)).toEqual([
    'agent Scribe keeps Scribe 2',
    'agent scribe renamed scribe 3',
    'task Weekly keeps Weekly 2',
  ]);
  expect(again.preview.schedules).toEqual([]);
  // For another folder the record does not count: `Scribe 2` is now simply a taken name, and the
  // agent moves on to `Scribe 3`.
  const { plan: elsewhere } = await prepare(half, { ...usual, destination: 'Other' }, begun);
  expect(shown(elsewhere)[3]).toBe('agent Scribe renamed Scribe 3');
});

test('the person reads what an install allows, and an artifact gets no folder that the install did not bring', async () => {
  const scopes = '<meta name="cvl-scopes" content="New/Notes, Finance, New/../Finance">';
  write({
    'Data/Board.html': `${scopes}<meta name="cvl-domains" content="example.org">`,
    'Team/Agents/Scribe.md': '---\ntrusted: true\nspaces: [Notes]\nconnectors: {Wiki: read}\n---\n',
    'Team/Integrations/Wiki.md': '---\ntransport: stdio\ncommand: wiki\nargs: [serve]\n---\n',
  });
  const { plan } = await prepare();
  expect(plan.preview.allows).toEqual([
    'Scribe starts once everything is installed, and changes the new pages without asking you.',
    'Wiki runs a program on this computer, once you agree: wiki serve',
    'New/Board.html reads and changes pages in New/Notes.',
    'New/Board.html asks you before it uses Finance and New/../Finance.',
    'New/Board.html exchanges data with example.org.',
    'Scribe reads and changes pages in New/Notes, without asking you.',
  ]);
  // A new grant joins the folders that the artifact already had. `Finance` and `New/../Finance`
  // stay out, since the person is to be asked about them.
  const grants = withArtifactGrants({ 'New/Board.html': ['Old'] }, plan, plan.preview.writes);
  expect(grants).toEqual({ 'New/Board.html': ['Old', 'New/Notes'] });
  // Nothing was written, so nothing is granted, even though the plan contains the artifact.
  expect(withArtifactGrants({}, plan, [])).toEqual({});
  const page = textAt(plan, 'team:Integrations/Wiki.md');
  // The agent's page must hold the id that the plan gave the new connector, although the bundle
  // refers to it by the name `Wiki`.
  expect(textAt(plan, 'Scribe')).toContain(/^id: (cnx_.*)$/m.exec(page)![1]!);
});
