import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { EngineClient } from '@corvelane/protocol';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type StandInCloud, startCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { newFolder, noSecrets, type RunningEngine, startEngine } from '../../test/running-engine.ts';

let engine: RunningEngine;
let ask: EngineClient;
let cloud: StandInCloud;

const write = (path: string, text: string): void => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
};

beforeAll(async () => {
  cloud = await startCloud();
  const root = newFolder();
  write(join(root, 'Team/Agents/Scout.md'), '---\nid: agt_scout\n---\n\nSee [[Plan]].\n');
  write(join(root, 'Team/Skills/draw/SKILL.md'), '---\nname: draw\ndescription: Draws\n---\n\nDraw.\n');
  write(join(root, 'Team/Skills/Loose.md'), 'no skill\n');
  write(join(root, 'Data/Plan.md'), 'Oaks\n');
  // The same skill key exists in both folders, which is what makes the later move of `draw` fail
  // with `name_taken`.
  write(join(`${root}-personal`, 'Skills/draw/SKILL.md'), 'mine\n');
  engine = startEngine({ root });
  ask = (await engine.window()).ask;
});
afterAll(async () => {
  await engine.stop();
  await cloud.close();
});

const move = (path: string, to: 'workspace' | 'personal') => ask['definition.move']({ path, to });
const own = (path: string): string => join(`${engine.root}-personal`, path);

test('an agent moves to the person’s own folder and back, and its repeating tasks wait', async () => {
  const task = { prompt: 'Look', agent: 'agt_scout' };
  const repeating = await ask['task.create']({ ...task, name: 'Daily', schedule: '0 9 * * *' });
  // Due once, a day from now. It stays enabled when the agent moves, so only the daily task counts
  // as paused.
  await ask['task.create']({ ...task, name: 'Once', at: new Date(Date.now() + 86_400_000).toISOString() });
  const moved = await move('team:Agents/Scout.md', 'personal');
  expect(moved).toEqual({ path: 'user:Agents/Scout.md', pausedTasks: 1 });
  expect(readFileSync(own('Agents/Scout.md'), 'utf8')).toContain('See [[Plan]].');
  expect(existsSync(join(engine.root, 'Team/Agents/Scout.md'))).toBe(false);
  const { tasks } = await ask['task.list']({});
  expect(tasks.filter(({ enabled }) => !enabled)).toMatchObject([
    { id: repeating.id, disabledReason: expect.stringContaining('Scout is now a personal agent') },
  ]);
  // Moving back pauses nothing, because the daily task is still switched off from the first move.
  expect(await move(moved.path, 'workspace')).toEqual({ path: 'team:Agents/Scout.md', pausedTasks: 0 });
});

test('what cannot move is refused and stays', async () => {
  // Each row breaks another rule: a plain page, a move to where it already is, a file inside a
  // skill instead of its folder, a loose file among the skills, an agent that does not exist, and
  // a name in use at the target.
  const refused: [string, 'workspace' | 'personal', string][] = [
    ['Plan.md', 'personal', 'invalid_path'],
    ['team:Agents/Scout.md', 'workspace', 'invalid_path'],
    ['team:Skills/draw/SKILL.md', 'personal', 'invalid_path'],
    ['team:Skills/Loose.md', 'personal', 'invalid_path'],
    ['team:Agents/Nobody.md', 'personal', 'not_found'],
    ['team:Skills/draw', 'personal', 'name_taken'],
  ];
  for (const [path, to, code] of refused) await expect(move(path, to), path).rejects.toMatchObject({ code });
  expect(readFileSync(own('Skills/draw/SKILL.md'), 'utf8')).toBe('mine\n');
});

test('whoever may only read a shared workspace adds nothing to it, and is told what its AI cost', async () => {
  // Without a connected workspace there is no usage to tell, which is `null` and not a total of
  // zero.
  expect(await ask['cloud.usage']({ window: 'today' })).toBeNull();
  const { address: api, jonas } = cloud;
  const workspace = await cloud.workspace({ roles: { jonas: 'viewer' } });
  const cloudSession = { api, userId: jonas.id, cookie: jonas.cookie, appVersion: '1.0.0' };
  engine.child.post({ ...noSecrets, type: 'secrets', cloudSession });
  // The sign-in is posted as a message and nothing reports its arrival, so connecting is tried
  // again until it succeeds.
  await vi.waitFor(() => ask['cloud.connect']({ workspaceId: workspace.id, name: 'Studio' }), 30_000);
  // The workspace has a `draw` as well, but the right to write is checked before the name, so the
  // refusal is about permission.
  await expect(move('user:Skills/draw', 'workspace')).rejects.toMatchObject({ code: 'permission_denied' });
  expect(await ask['cloud.usage']({ window: '7d' })).toMatchObject({ total: { runs: 0 }, runs: [] });
});

test('memory belongs to the person while the workspace is shared, and nothing remembered is lost', async () => {
  const workspace = await cloud.workspace();
  // The one who is signed in until Mara's sign-in arrives must not connect it.
  workspace.state.members.delete(cloud.jonas.id);
  await ask['cloud.disconnect']({});
  const here = (name: string): string => join(engine.root, 'Team/Agents/memory/agt_scout', name);
  // Memory in the person's folder is kept by workspace id, so agents with the same id in two
  // workspaces do not mix what they remember.
  const there = (name: string): string => own(`Agents/memory/${workspace.id}/agt_scout/${name}`);
  write(here('Colour.md'), 'green\n');
  write(here('Same.md'), 'same\n');
  write(here('Size.md'), 'large\n');
  write(there('Colour.md'), 'blue\n');
  write(there('Same.md'), 'same\n');
  const { address: api, mara } = cloud;
  const cloudSession = { api, userId: mara.id, cookie: mara.cookie, appVersion: '1.0.0' };
  engine.child.post({ ...noSecrets, type: 'secrets', cloudSession });
  await vi.waitFor(() => ask['cloud.connect']({ workspaceId: workspace.id, name: 'Studio' }), 30_000);
  // Where both sides differ, the person's text keeps the name and the workspace's gets a number:
  // `blue` stays in `Colour.md` and `green` becomes `Colour 2.md`. Equal files are kept once, and
  // `Size.md` simply moves.
  expect(['Colour.md', 'Colour 2.md', 'Same.md', 'Size.md'].map((name) => readFileSync(there(name), 'utf8'))).toEqual([
    'blue\n',
    'green\n',
    'same\n',
    'large\n',
  ]);
  expect(['Colour.md', 'Same.md', 'Size.md'].filter((name) => existsSync(here(name)))).toEqual([]);
  expect(await ask['personal.status']({})).toMatchObject({ workspaceId: null });

  await ask['cloud.disconnect']({});
  // Disconnecting copies the memory back and leaves the person's files in place, so both sides
  // have `Colour 2.md`.
  expect(readFileSync(here('Colour 2.md'), 'utf8')).toBe('green\n');
  expect(existsSync(there('Colour 2.md'))).toBe(true);

  // What an agent corrects meanwhile takes the old text's place; what was changed in both places stands twice.
  write(here('Size.md'), 'small\n');
  write(here('Colour.md'), 'red\n');
  write(there('Colour.md'), 'black\n');
  // What an agent forgets meanwhile is forgotten there as well.
  rmSync(here('Same.md'));
  await ask['cloud.connect']({ workspaceId: workspace.id, name: 'Studio' });
  // `Same.md` is gone because it was deleted here, and `Colour 2.md` was touched on neither side.
  // `Colour.md` was changed on both, so the workspace's `red` takes the next free number, 3.
  expect(readdirSync(dirname(there('Size.md'))).toSorted()).toEqual([
    'Colour 2.md',
    'Colour 3.md',
    'Colour.md',
    'Size.md',
  ]);
  expect(['Size.md', 'Colour.md', 'Colour 3.md'].map((name) => readFileSync(there(name), 'utf8'))).toEqual([
    'small\n',
    'black\n',
    'red\n',
  ]);
});
