/*
 * Drives skills through the requests of a window against a running engine, while a local server
 * plays both the directory that is searched and the host of an archive. The environment variable
 * with its address is set before the engine starts, because the address is read when the handlers
 * are made. The first test follows one skill from the search through its import to an agent that
 * runs its script, then imports it again over itself. The second covers where the person's own
 * skills are written, and which keys and names are refused.
 */
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { EngineClient } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { create } from 'tar';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type ModelServer, startModelServer } from '../../../../e2e/stand-ins/model-server.ts';
import { keysFor, newFolder, type RunningEngine, startEngine } from '../../test/running-engine.ts';

let engine: RunningEngine;
let models: ModelServer;
let ask: EngineClient;
/** Paths that the source of skills was asked for. */
let fetched: string[];
let origin: string;
/**
 * Whatever is not a search gets the archive. `archive` is read when the request comes, so a test
 * may fill it after the server has begun to listen.
 */
const source = createServer(({ url = '' }, response) => {
  fetched.push(url);
  if (url.startsWith('/api/search'))
    response.end('{"skills":[{"source":"ada/skills","skillId":"count","installs":3}]}');
  else response.end(archive);
});
let archive: Uint8Array;

const page = (name: string): string => `---\nname: ${name}\ndescription: Counts words\n---\n\nRun count.py.\n`;

/** A folder of skills as it may lie in a repository. */
async function writeSkills(script: string): Promise<string> {
  const folder = newFolder();
  mkdirSync(join(folder, 'skills/count'), { recursive: true });
  writeFileSync(join(folder, 'skills/count/SKILL.md'), page('Counting'));
  writeFileSync(join(folder, 'skills/count/count.py'), script);
  // Packed relative to `cwd`, so the entries begin with `skills/` and not with the path of the
  // temporary folder.
  archive = await new Response(create({ gzip: true, cwd: folder }, ['skills'])).bytes();
  return folder;
}

beforeEach(async () => {
  fetched = [];
  // Port 0 lets the system pick a free one, so the address can be put together only after
  // `listening`.
  source.listen(0, '127.0.0.1');
  await once(source, 'listening');
  origin = `http://127.0.0.1:${(source.address() as AddressInfo).port}`;
  process.env['CORVELANE_SKILLS_DIRECTORY'] = origin;
  models = await startModelServer();
  engine = startEngine({ secrets: keysFor(models) });
  ({ ask } = await engine.window());
});
afterEach(async () => {
  delete process.env['CORVELANE_SKILLS_DIRECTORY'];
  // Open connections would delay the end of the server, which the next `beforeEach` makes listen
  // again.
  source.closeAllConnections();
  source.close();
  await engine.stop();
  await models.close();
});

test('a skill is found, looked at, imported from an archive and then from a folder, and used by an agent', async () => {
  // The blanks around the query are trimmed before it is sent, as the noted path further down
  // shows, and the repository and the skill's id come back joined by `@`.
  expect((await ask['skill.search']({ query: ' count ' })).results).toMatchObject([{ source: 'ada/skills@count' }]);
  await writeSkills('print("three words")\n');
  const typed = `${origin}/skills.tgz`;
  expect(await ask['skill.importPreview']({ source: ` ${typed} ` })).toEqual({
    source: typed,
    skills: [{ key: 'count', name: 'Counting', description: 'Counts words', files: ['SKILL.md', 'count.py'] }],
  });
  const read = (file: string) => ask['skill.importRead']({ source: typed, key: 'count', file });
  // The front matter is cut off, and the blank line that follows it is the newline at the start of
  // the text.
  expect(await read('SKILL.md')).toEqual({ text: '\nRun count.py.\n' });
  expect(await ask['skill.import']({ source: typed, keys: ['count'] })).toEqual({ installed: ['count'] });
  // One download serves the preview, the reading and the import, because the preview stays in the
  // cache until the import takes it out.
  expect(fetched).toEqual(['/api/search?q=count&limit=20', '/skills.tgz']);

  // The replies are used up in order: the first has the script run, the second ends the run once
  // its output is there. So `asked[0]` holds the prompt, and `asked[1]` what the script printed.
  models.reply(
    { calls: [{ name: 'bash', id: 'call_1', input: { command: 'python3 skills/count/count.py' } }] },
    { text: 'Three.' },
  );
  const { run } = await ask['agent.run']({
    agentId: ASSISTANT_ID,
    prompt: '/count the words',
    modelRef: 'openai:gpt-6-luna',
  });
  expect(run.status).toBe('succeeded');
  expect(models.asked[0]!.lastText).toContain('The user invoked /count — load skill "Counting" with the skill tool');
  expect(models.asked[1]!.lastText).toContain('three words');
  expect((await ask['thread.get']({ id: run.threadId })).meta.skillKeys).toEqual([
    'count',
    'artifacts',
    'using-corvelane',
  ]);

  // Nobody opened a preview of this folder, so the import makes its own. It writes over the
  // installed script, and the checkpoint keeps the text from before and after.
  const folder = await writeSkills('print("four words")\n');
  await ask['skill.import']({ source: `local:${folder}`, keys: ['count'] });
  const path = 'team:Skills/count/count.py';
  const { checkpoints } = await ask['checkpoint.list']({ path });
  expect(checkpoints[0]).toMatchObject({ before: 'print("three words")\n', after: 'print("four words")\n' });
});

test('the person writes skills, but not over built-in ones', async () => {
  const tidy = { key: 'tidy', name: 'Tidy', description: 'Tidies', body: 'Tidy.\n\n' };
  const saved = await ask['skill.save'](tidy);
  expect(saved.skill).toMatchObject({ key: 'tidy', path: 'team:Skills/tidy/SKILL.md' });
  // It stays where it is.
  await ask['skill.save']({ ...tidy, name: 'Tidier', scope: 'personal' });
  const onDisk = readFileSync(join(engine.root, 'Team/Skills/tidy/SKILL.md'), 'utf8');
  // The body was sent with two newlines at its end, and one is left in the file.
  expect(onDisk).toBe('---\nname: Tidier\ndescription: Tidies\n---\n\nTidy.\n');
  // Somebody named it anew while the form was open.
  await ask['skill.save']({ ...tidy, body: 'Tidy up.', began: tidy });
  expect(await ask['skill.read']({ key: 'tidy' })).toMatchObject({ skill: { name: 'Tidier' }, body: 'Tidy up.' });
  // The key is new, so here the scope decides where the page goes, unlike in the second save of
  // `tidy`.
  const own = await ask['skill.save']({ ...tidy, key: 'own', scope: 'personal' });
  expect(own.skill.path).toBe('user:Skills/own/SKILL.md');

  const write = (key: string, name: string) => ask['skill.writeFile']({ key, name, bytes: Buffer.from('x') });
  expect(await write('own', 'a/b.txt')).toEqual({ path: 'user:Skills/own/a b.txt' });
  expect(await ask['skill.read']({ key: 'own' })).toMatchObject({
    skill: { name: 'Tidy' },
    body: 'Tidy.',
    files: [{ name: 'a b.txt', path: 'user:Skills/own/a b.txt', kind: 'file', fileType: 'text' }],
  });
  // Built-in skills are not in this list, which is why reading `artifacts` below fails as unknown,
  // while saving under that key is refused as built in.
  expect((await ask['skill.list']({})).skills.map(({ key }) => key)).toEqual(['own', 'tidy']);

  // Small letters are refused too: on a file system that ignores case, this file would replace
  // `SKILL.md`.
  await expect(write('tidy', 'skill.md')).rejects.toThrow('skill.md is the skill’s own page.');
  // Keys have no capital letters, so this fails on the form of the key, before any skills are
  // loaded.
  await expect(ask['skill.save']({ ...tidy, key: 'Tidy' })).rejects.toThrow('not a skill key: Tidy');
  await expect(ask['skill.read']({ key: 'artifacts' })).rejects.toThrow('unknown skill: artifacts');
  await expect(ask['skill.save']({ ...tidy, key: 'artifacts' })).rejects.toMatchObject({
    message: 'permission denied: “artifacts” is built into the app, so it cannot be edited',
    code: 'permission-denied',
  });
});
