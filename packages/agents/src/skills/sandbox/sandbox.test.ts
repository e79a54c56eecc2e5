/*
 * Lets scripted model calls run skills in real sandbox processes, and checks what the model is
 * told, what reaches the workspace and which processes stay behind. Before each test a workplace
 * is opened with one script skill and two pages, in Notes and Secret, so that a persona bound to
 * Notes has something out of reach. Most tests go through steps, which makes one run out of a list
 * of tool calls and returns the parsed results, while mounts and network come from a plugin that
 * the test plays itself. One test calls MountWriter directly, and the last opens a sandbox without
 * any agent.
 */
import { execFileSync } from 'node:child_process';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import type { Actor } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ToolCall } from '../../../../../e2e/stand-ins/model-wire.ts';
import { standardParts } from '../../runtime/standard-parts.ts';
import { openWorkplace, type Workplace } from '../../runtime/test/workplace.ts';
import { contextWith } from '../../tools/test/context-with.ts';
import { loadSkills } from '../load.ts';
import type { LoadedSkill } from '../loaded-skill.ts';
import type { PluginSandbox, SandboxFetch, SkillMount } from '../skill-mount.ts';
import { MountWriter } from './mount-writer.ts';
import { openSandbox } from './sandbox-host.ts';

const ada: Actor = { kind: 'user', id: 'ada' };
const plugin: Actor = { kind: 'plugin', id: 'charts' };

let place: Workplace;
let skills: LoadedSkill[];
beforeEach(async () => {
  place = await openWorkplace({ parts: standardParts });
  const { client } = place;
  const write = (path: string, content: string) => client['file.write']({ path, content, actor: ada });
  await write(
    'team:Skills/count/SKILL.md',
    '---\nname: Counting\ndescription: Counts words\n---\n\nRun scripts/count.py.\n',
  );
  await write(
    'team:Skills/count/scripts/count.py',
    'import sys, re\ntext = open(sys.argv[1]).read()\nprint(len(re.findall(r"\\w+", text)), "words")\n',
  );
  await write('Notes/Plan.md', 'Paint the shed red.\n');
  await write('Secret/Keys.md', 'Under the mat.\n');
  skills = await loadSkills(client);
});
afterEach(() => place.close());

const bash = (command: string): ToolCall => ({ name: 'bash', input: { command }, id: crypto.randomUUID() });

/** Lets the model make these calls, one in each step, and answers what it was told. */
async function steps(
  calls: readonly ToolCall[],
  wish: Parameters<Workplace['say']>[1] = {},
): Promise<{ stdout: string; stderr: string; exitCode: number }[]> {
  const before = place.models.asked.length;
  place.models.reply(...calls.map((call) => ({ calls: [call] })), { text: 'Done.' });
  const { run } = await place.say('Use the skill', { skills, ...wish });
  expect(run.status).toBe('succeeded');
  // A run of n calls makes n + 1 model requests. The first has no result yet, and each later one
  // ends with the result of the call before it. With before = 0 and two calls, requests 1 and 2
  // are parsed, in the order of the calls.
  return place.models.asked.slice(before + 1).map(({ lastText }) => JSON.parse(lastText));
}

/** The whole workspace, lent by a plugin as a real one does. */
const mount = (writable: boolean): SkillMount => ({
  name: 'workspace',
  pluginId: 'charts',
  writable,
  paths: ['Notes/Plan.md', 'Secret/Keys.md'],
  read: async (path) => (await place.client['file.read']({ path })).bytes,
  async write({ text, ...change }) {
    const { checkpointId } = await place.client['file.write']({ ...change, content: text, actor: plugin });
    return { checkpointId, actor: plugin };
  },
  async writeBinary({ propose, ...change }) {
    if (propose) throw new Error('binary content has no review');
    await place.client['file.writeBinary']({ ...change, actor: plugin });
    return { actor: plugin };
  },
});
/**
 * Lends the same mount and network whichever plugins ask, so a refusal that depends on the number
 * of plugins cannot come from here.
 */
const lending = (writable: boolean, fetch?: SandboxFetch): PluginSandbox => ({
  mounts: async () => [mount(writable)],
  fetch: () => fetch,
});
const shipped = (...pluginIds: string[]): LoadedSkill[] =>
  pluginIds.map((pluginId) => ({
    key: pluginId,
    name: pluginId,
    description: 'Draws',
    path: `${pluginId}/skill/SKILL.md`,
    files: [`${pluginId}/skill/SKILL.md`],
    body: 'Draw.',
    pluginId,
  }));

const text = async (path: string): Promise<string> => (await place.client['page.read']({ path })).markdown;
/** The sandboxes that this process has started and not ended. */
const running = (): string[] =>
  execFileSync('ps', ['-eo', 'ppid,args'], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.trim().startsWith(`${process.pid} `) && line.includes('corvelane-sandbox'));

test('an agent loads a skill and runs its script; the sandbox lasts as long as the run', async () => {
  // All six calls share one sandbox: the third leaves /tmp/text for the fourth to count. The skill
  // is asked for by its key, count, while its name is Counting.
  const told = await steps([
    { name: 'skill', input: { skillName: 'count' }, id: 'load' },
    { name: 'skill', input: { skillName: 'Sums' }, id: 'miss' },
    bash('echo "one two three" > /tmp/text; ls skills/count'),
    bash('cd skills/count && python3 scripts/count.py /tmp/text'),
    bash('cat /etc/passwd; curl example.org'),
    bash('yes 123456789 | head -9000; echo end'),
  ]);
  expect(told[0]).toEqual({
    success: true,
    skill: { name: 'Counting', description: 'Counts words', path: '/workspace/skills/count' },
    instructions: 'Run scripts/count.py.',
    files: ['scripts/count.py'],
  });
  expect(told[1]).toEqual({
    success: false,
    error: 'Skill "Sums" not found. Available skills: Counting',
  });
  expect(told[2]).toEqual({ stdout: 'SKILL.md\nscripts\n', stderr: '', exitCode: 0 });
  expect(told[3]).toEqual({ stdout: '3 words\n', stderr: '', exitCode: 0 });
  expect(told[4]!.stdout).toBe('');
  expect(told[4]!.stderr).toMatch(/passwd.*\n.*curl: command not found/);
  // 9000 lines of ten characters, and four more for "end" with its line end, make 90004. With
  // 60004 left out, 30000 were kept, the end among them.
  expect(told[5]!.stdout).toMatch(/\[60004 characters left out\. Write long output to a file[^]*\nend\n$/);
  // The kill signal is sent without waiting for the exit, so the process may outlive the run
  // briefly. It is found by its parent's id and by the title that the host gives its child.
  await vi.waitFor(() => expect(running()).toEqual([]), 20_000);

  const [again] = await steps([bash('ls /tmp')]);
  expect(again!.stdout).toBe('');
  place.models.reply({ text: 'No tools' });
  await place.say('Hello');
  expect(place.models.asked.at(-1)!.tools).not.toContain('bash');
});

test('what a script writes to the workspace is reviewed, recorded, and never over a newer text', async () => {
  const pluginSandbox = lending(true);
  const wish = { skills: shipped('charts'), pluginSandbox };
  const notes = '/workspace/mounts/workspace/Notes';
  // The first command writes New.md twice yet yields one line, since files are collected as they
  // stand when the command ends. In the second, rm fails without stopping cat, as a semicolon
  // joins them.
  const told = await steps(
    [
      bash(`cd mounts/workspace/Notes && sed -i s/red/blue/ Plan.md && echo one > New.md && echo two >> New.md`),
      bash(`echo /w== | base64 -d > ${notes}/raw.bin; rm ${notes}/Plan.md; cat ${notes}/../Secret/Keys.md`),
      bash(`echo more >> ${notes}/Plan.md; echo x > ${notes}/../Secret/New.md`),
    ],
    { ...wish, persona: { trusted: true, spaces: ['Notes'] } },
  );
  expect(told[0]!.stdout.split('\n')).toEqual([
    expect.stringMatching(/^Wrote Notes\/Plan\.md through the workspace mount as charts \(checkpoint .+\)\. It took/),
    expect.stringMatching(/^Wrote Notes\/New\.md through/),
    '',
  ]);
  expect(told[1]!.stdout).toMatch(/^Wrote Notes\/raw\.bin as an attachment through the workspace mount as charts\./);
  expect(told[1]!.stderr).toContain('EACCES: cannot delete inside the workspace mount');
  // A page outside the persona's spaces looks absent when it is read, while a write to it is
  // denied by name.
  expect(told[1]!.stderr).toContain('Keys.md: No such file');
  // The script's path has Notes/../ in it, and the answer names the resolved one:
  // /workspace/mounts/workspace/Secret/New.md.
  expect(told[2]!.stdout).toContain(`${notes}/../Secret/New.md`.replace('Notes/../', '') + ': Access denied');
  expect(await text('Notes/Plan.md')).toBe('Paint the shed blue.\nmore\n');
  expect(await text('Notes/New.md')).toBe('one\ntwo\n');

  // The trusted persona is left out now, so text becomes a proposal, and bytes are turned down
  // because the mount's writeBinary throws when asked to propose.
  const [proposed] = await steps(
    [bash(`echo green > ${notes}/Plan.md; echo /g== | base64 -d > ${notes}/raw.bin`)],
    wish,
  );
  expect(proposed!.stdout).toMatch(
    /^Proposed a write to Notes\/Plan\.md .*Nothing has changed yet.*\n.*raw\.bin was not written: binary/,
  );
  expect(await text('Notes/Plan.md')).toBe('Paint the shed blue.\nmore\n');

  // Somebody changes the page after the script has read it.
  const read = async (path: string): Promise<Uint8Array> => {
    // The old bytes are fetched first and handed over after the page has changed, so the script's
    // write is based on text that is already gone. With these two lines swapped there would be no
    // conflict to test.
    const { bytes } = await place.client['file.read']({ path });
    await place.client['file.write']({ path, content: 'Newer\n', actor: ada });
    return bytes;
  };
  const racing = { ...pluginSandbox, mounts: async () => [{ ...mount(true), read }] };
  const trusted = { ...wish, pluginSandbox: racing, persona: { trusted: true } };
  const [stale] = await steps([bash(`echo late >> ${notes}/Plan.md`)], trusted);
  expect(stale!.stdout).toContain(`${notes}/Plan.md was not written: `);
  expect(await text('Notes/Plan.md')).toBe('Newer\n');
});

// Each row takes away one right: its fields are spread last, over a trusted persona and a writable
// mount. The cat before the write shows that reading still works.
test.each([
  ['a read-only turn', { readOnly: true }],
  ['an agent that may not write', { persona: { trusted: true, tools: { write: false } } }],
  ['a sub-agent', { subagent: true }],
  ['a plugin that may only read', { pluginSandbox: lending(false) }],
])('%s changes nothing through a mount', async (_, wish) => {
  const plan = 'mounts/workspace/Notes/Plan.md';
  const [seen, tried] = await steps([bash(`cat ${plan}`), bash(`echo x > ${plan}`)], {
    skills: shipped('charts'),
    pluginSandbox: lending(true),
    persona: { trusted: true },
    ...wish,
  });
  expect(seen!.stdout).toBe('Paint the shed red.\n');
  expect(tried!.stderr).toContain('EACCES: cannot write inside the workspace/Notes/Plan.md mount');
  expect(await text('Notes/Plan.md')).toBe('Paint the shed red.\n');
});

// MountWriter is called with no sandbox process in front, as if one had passed on whatever path it
// liked.
test('the engine does not rely on a sandbox to keep its bounds', async () => {
  const context = contextWith({ engine: place.client, persona: { trusted: true, spaces: ['Notes'] } });
  // No such film is ever created, so the refusal can rest only on the size known beforehand.
  const sizes = new Map([['Notes/Film.mov', 1e9]]);
  const mounts = [{ ...mount(true), sizes }];
  const at = (path: string): string => `/workspace/mounts/workspace/${path}`;
  const writer = new MountWriter({ context, mounts, writable: false });
  expect(await writer.read(at('Secret/Keys.md'))).toBeUndefined();
  expect(await writer.read(at('Notes/../Secret/Keys.md'))).toBeUndefined();
  await expect(writer.read(at('Notes/Film.mov'))).rejects.toThrow('Notes/Film.mov is too large for the sandbox');
  const file = { mount: 'workspace', path: 'Notes/Plan.md', bytes: Buffer.from('x') };
  expect(await writer.write(file)).toBe(`${at('Notes/Plan.md')} was not written: the mount is read only`);
  // The refused reads and the refused write leave no source behind; the read that gives bytes adds
  // its space, Notes.
  expect(context.sources).toEqual(new Set());
  await writer.read(at('Notes/Plan.md'));
  expect(context.sources).toEqual(new Set(['Notes']));
});

test('the network is that of the one plugin whose skills are there', async () => {
  const server = createServer((request, response) => response.end(`${request.method} ${request.url}`));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  try {
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/rates`;
    // Only one exact address is let through, so the second curl must fail, and the script sees
    // this message on stderr.
    const fetchIt: SandboxFetch = async (address, { method = 'GET' }) => {
      if (address !== url) throw new Error(`permission denied: ${address}`);
      const response = await fetch(address, { method });
      const { status, statusText } = response;
      return { status, statusText, headers: {}, body: await response.bytes(), url: address };
    };
    const pluginSandbox = lending(false, fetchIt);
    const calls = [bash(`curl -s ${url}; echo; curl -sS http://elsewhere.example`)];
    const [alone] = await steps(calls, { skills: shipped('charts'), pluginSandbox });
    expect(alone!.stdout).toBe('GET /rates\n');
    expect(alone!.stderr).toContain('permission denied: http://elsewhere.example');
    const [shared] = await steps(calls, { skills: shipped('charts', 'maps'), pluginSandbox });
    expect(shared!.stderr).toContain('share one sandbox across more than one plugin (charts and maps);');
  } finally {
    server.close();
  }
});

test('hostile scripts end in a sentence', async () => {
  // The first four steps each meet another limit: nested calls, Python's memory, JavaScript's
  // memory and the length of a string. Python may have 8192 pages of 64 KiB, or 536,870,912 bytes,
  // so 900 million cannot fit.
  const told = await steps([
    bash(':(){ :|:& };:; while true; do :; done'),
    bash('python3 -c "x = bytearray(900_000_000)"'),
    bash('js-exec -c "const all = []; while (true) all.push(new Uint8Array(1e6))"'),
    bash('x=a; while true; do x=$x$x; done'),
    bash('echo still here'),
  ]);
  expect(told.map(({ exitCode }) => exitCode > 0)).toEqual([true, true, true, true, false]);
  expect(told.map(({ stderr }) => stderr).join('\n')).toMatch(
    /recursion depth[^]*MemoryError[^]*out of memory[^]*length limit/,
  );
  expect(told[4]!.stdout).toBe('still here\n');
});

test('a sandbox that hangs is killed, and the next command gets a new one', async () => {
  const spec = { files: [], mounts: [], pluginIds: [], network: false };
  const over = new AbortController();
  // Eight seconds, instead of the default 35 (30 for a command and 5 on top), keep the test short.
  // Starting the process does not count towards them, as it has a limit of its own.
  const run = openSandbox(
    spec,
    { read: () => Promise.reject(new Error('nothing')) },
    { over: over.signal, patienceMs: 8_000 },
  );
  await run('echo kept > /tmp/file');
  await expect(run('python3 -c "while True: pass"')).rejects.toThrow(
    'The command did not end, so its sandbox was stopped.',
  );
  // cat fails on the lost file, but echo ends the command with 0. If "kept" came back, the old
  // process would still be in use.
  expect(await run('cat /tmp/file; echo new')).toMatchObject({ stdout: 'new\n', exitCode: 0 });
  await vi.waitFor(() => expect(running()).toHaveLength(1), 20_000);
  const endless = run('sleep 20');
  // Gives the command time to get going, so that the abort meets it midway.
  await pause(100);
  over.abort();
  await expect(endless).rejects.toThrow('The run is over.');
  // The signal is checked before a process is made, so nothing new starts.
  await expect(run('echo more')).rejects.toThrow();
});
