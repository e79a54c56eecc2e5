import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { ThreadMessage, ThreadMeta } from '@corvelane/protocol';
import { AgentRun } from '@corvelane/protocol/model/threads/runs';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ThreadChange, ThreadRemote } from './remote.ts';
import { ThreadStore } from './store.ts';

let root: string;
let store: ThreadStore;
const shared: ThreadChange[] = [];
const held = new Map<string, string>();
/**
 * The lookup key is the kind and then the arguments, joined by spaces: fetchText('t', 'result',
 * 'call') looks for 'text t result call'. A key that was not set gives null, as if the cloud held
 * nothing.
 */
const heldAs =
  (kind: string) =>
  async (...names: string[]) =>
    held.get([kind, ...names].join(' ')) ?? null;

/** Notes what it is told, and holds a few texts. */
const remote: ThreadRemote = {
  replicaId: 'here',
  // The write has to be run here, because the store hands it over instead of doing it itself.
  // Without the call the change would be noted but never reach the disk.
  share(change, write) {
    shared.push(change);
    return write();
  },
  tellOthers: async () => undefined,
  fetchText: heldAs('text'),
  fetchFile: heldAs('file') as never,
  monthSpendUsd: heldAs('spend') as never,
};
const kinds = (): string[] => shared.map(({ kind }) => kind);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'threads-'));
  store = new ThreadStore(root, remote);
  // Emptied in place, since the remote pushes into this same array.
  shared.length = 0;
  held.clear();
});

/**
 * An empty name gives the folder of the thread itself, which the deletion test relies on.
 */
const file = (name: string, threadId = 't'): string => join(root, '.corvelane/threads', threadId, name);
const read = (name: string): string => readFileSync(file(name), 'utf8');
function put(name: string, text: string): void {
  mkdirSync(dirname(file(name)), { recursive: true });
  writeFileSync(file(name), text);
}
const said = (id: string, metadata: ThreadMessage['metadata'] = {}): ThreadMessage => ({
  id,
  role: 'user',
  parts: [{ type: 'text', text: id }],
  metadata,
});
const line = (message: object): string => `${JSON.stringify(message)}\n`;
/**
 * The given facts are spread last, so they replace the defaults before the whole is parsed.
 */
const run = (facts: Partial<AgentRun> = {}): AgentRun =>
  AgentRun.parse({
    id: 'r1',
    agentId: 'agt_a',
    threadId: 't',
    trigger: 'chat',
    status: 'running',
    startedAt: '2026-05-02T10:00:00.000Z',
    title: 'Plan',
    ...facts,
  });
const ids = async (): Promise<string[]> => (await store.readMessages('t')).map((message) => message.id);

test('messages are appended once, one a line, with their version first', async () => {
  // Repeats are covered both within one batch and across calls. The second call finds nothing new,
  // so the remote hears of a single append that holds just a and b.
  await store.appendMessages('t', [said('a'), said('b'), said('a')]);
  await store.appendMessage('t', said('b'));
  expect(read('messages.jsonl')).toBe(
    [said('a'), said('b')].map((message) => line({ messageVersion: 1, ...message })).join(''),
  );
  expect(shared).toEqual([{ threadId: 't', kind: 'append', messages: [said('a'), said('b')] }]);
});

// Each case gives the file's text, the ids read from it, and the ids after c is appended. The torn
// line is cut back to the end of a's line, while the whole record b gets the line end it lacks
// before c is written; otherwise b and c would share a line.
test.each([
  ['a torn last line is cut away', `${line(said('a'))}{"id":"b","ro`, ['a'], ['a', 'c']],
  [
    'a whole last record only lacks its line end',
    line(said('a')) + JSON.stringify(said('b')),
    ['a', 'b'],
    ['a', 'b', 'c'],
  ],
  ['blank lines do not count', `${line(said('a'))}\n  \n`, ['a'], ['a', 'c']],
])('%s', async (_case, text, before, after) => {
  put('messages.jsonl', text);
  // Reading leaves the file as it is; a torn end is skipped here and cut away by the append that
  // follows.
  expect(await ids()).toEqual(before);
  await store.appendMessage('t', said('c'));
  expect(await ids()).toEqual(after);
});

test('two writers at once lose nothing, also through different stores', async () => {
  // This store has its own state and no remote, so keeping writers apart cannot depend on anything
  // held in one instance.
  const other = new ThreadStore(root);
  await store.startRun(run());
  await Promise.all(
    Array.from({ length: 20 }, async (_, index) => {
      // Even turns append through one store and change the meta through the other, odd turns the
      // reverse. Had two changes read the same old runCount, the total would end below 20.
      await (index % 2 ? store : other).appendMessage('t', said(`m${index}`));
      await (index % 2 ? other : store).changeMeta('t', (meta) => ({ ...meta!, runCount: meta!.runCount + 1 }));
    }),
  );
  expect(await ids()).toHaveLength(20);
  expect((await store.readMeta('t'))?.runCount).toBe(20);
});

test('a digest stands for everything before it', async () => {
  // The digest is at index 1, so the slice starts there: the digest itself is kept and only a is
  // left out.
  await store.appendMessages('t', [said('a'), said('d1', { digest: true }), said('b')]);
  expect((await store.readMessagesSinceDigest('t')).map(({ id }) => id)).toEqual(['d1', 'b']);
});

// The cases mix records that lack fields, records of another version, and text that is not JSON.
// Hand-written messages without a messageVersion are read elsewhere in these tests, so
// '{"id":"a"}' fails for its missing role and parts.
test.each([
  ['meta.json', '{"id":"t"}'],
  ['meta.json', '{"metaVersion":6}'],
  ['messages.jsonl', '{"id":"a"}\n'],
  ['messages.jsonl', line({ messageVersion: 2, ...said('a') })],
  ['runs/r1.json', 'not json'],
])('an unreadable %s is reported and never overwritten (%#)', async (name, text) => {
  put(name, text);
  // Each file is paired with a call that would replace it, so the refusal must come before the
  // write. Rewriting with an empty list would otherwise wipe the transcript.
  const change = {
    'meta.json': () => store.recordRunEnd(run()),
    'messages.jsonl': () => store.rewriteMessages('t', []),
    'runs/r1.json': () => store.writeRun(run()),
  }[name]!;
  await expect(change()).rejects.toMatchObject({
    code: 'thread_unreadable',
    message: `conversation t: ${name} is malformed or of another version`,
  });
  expect(read(name)).toBe(text);
});

test('an unreadable conversation hides only itself from the lists', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  await store.startRun(run({ id: 'r2', threadId: 'u' }));
  put('meta.json', '{}');
  put('runs/r1.json', '{}');
  expect((await store.listThreads()).map((meta) => meta.id)).toEqual(['u']);
  expect((await store.listRuns()).map((found) => found.id)).toEqual(['r2']);
  expect(warn).toHaveBeenCalledWith(expect.stringMatching(/^\[thread_unreadable\] conversation t: meta\.json/));
  warn.mockRestore();
});

test('choices made before the first message hold for the run, which shows the conversation', async () => {
  await store.setRunsOn('t', { agentId: 'agt_a', runsOn: 'cloud' });
  await store.setSources('t', { agentId: 'agt_a', webOff: true, scopeFolders: [] });
  expect(await store.readMeta('t')).toMatchObject({ hidden: true, runCount: 0, scopeFolders: [] });
  // Null lifts the folder limit that the empty list had set: it becomes undefined, which JSON
  // leaves out of the file.
  await store.setSources('t', { agentId: 'agt_a', webOff: true, scopeFolders: null });
  await store.startRun(run({ modelRef: 'anthropic:x' }), { parentThreadId: 'p' });
  const meta = (await store.readMeta('t'))!;
  expect(meta).toMatchObject({
    title: 'Plan',
    webOff: true,
    runsOn: 'cloud',
    parentThreadId: 'p',
    lastStatus: 'running',
  });
  expect(Object.keys(meta)).not.toEqual(expect.arrayContaining(['hidden']));
  expect(meta.scopeFolders).toBeUndefined();
  // Three choices give three meta changes. Starting the run adds a fourth and then the run, so the
  // remote knows the conversation before its run.
  expect(kinds()).toEqual(['meta', 'meta', 'meta', 'meta', 'run']);
});

test('choices that come with the first message are kept before the run ends, but for those made since', async () => {
  await store.setConnectorsOff('t', { agentId: 'agt_a', connectorsOff: ['con_a'] });
  const choices = { modelRef: 'openai:a', connectorsOff: [], webOff: true, scopeFolders: ['Notes'] };
  await store.startRun(run(), {}, choices);
  // The connectors chosen earlier on their own win over the empty list that came with the message;
  // the other choices had no earlier value and are taken over.
  const kept = { runModelRef: 'openai:a', connectorsOff: ['con_a'], webOff: true, scopeFolders: ['Notes'] };
  expect(await store.readMeta('t')).toMatchObject(kept);
  // It was cut off, and goes on.
  await store.startRun(run({ id: 'r2' }));
  expect(await store.readMeta('t')).toMatchObject(kept);
});

test('a conversation whose first run was cut off stays what that run made it', async () => {
  await store.startRun(run(), { hidden: true, reportHome: 'failures', parentThreadId: 'p' });
  // No run is named as live, so r1 counts as cut off.
  await store.reconcileInterruptedRuns([], () => undefined);
  // Neither hidden nor reportHome is passed again, so both must come from what the first start
  // stored.
  await store.startRun(run({ id: 'r2' }), { parentThreadId: 'p' });
  expect(await store.readMeta('t')).toMatchObject({ hidden: true, reportHome: 'failures', parentThreadId: 'p' });
});

test('the end of a run is added to the thread, which keeps what its first run fixed', async () => {
  const usage = { input: 100, output: 10, cacheRead: 0, cacheWrite: 0 };
  await store.startRun(run());
  await store.recordRunEnd(run({ status: 'succeeded', costUsd: 0.5, usage, modelRef: 'openai:a' }), {
    skillKeys: ['a'],
    memory: '',
    runModelRef: 'openai:a',
    loadedTools: ['x'],
    partialReads: ['Big.md'],
    lastRequestInput: 60,
  });
  await store.startRun(run({ id: 'r2' }));
  // A field the type does not know must survive the later change, hence the cast.
  await store.patchMeta('t', { someday: 'kept' } as Partial<ThreadMeta>);
  const meta = await store.recordRunEnd(run({ id: 'r2', status: 'stopped', costUsd: 9, costStatus: 'plan', usage }), {
    skillKeys: ['b'],
    memory: 'new',
    runModelRef: '',
    loadedTools: ['y', 'x'],
    partialReads: [],
  });
  expect(await store.readMeta('t')).toEqual(JSON.parse(JSON.stringify(meta)));
  // Usage adds up over both runs, 100 + 100 and 10 + 10, but the plan run's cost of 9 is not added
  // to 0.5. Skill keys and tools are merged without repeats in the order first seen, and the empty
  // partialReads of the second run leaves no key behind.
  expect(JSON.parse(read('meta.json'))).toEqual({
    id: 't',
    agentId: 'agt_a',
    title: 'Plan',
    createdAt: run().startedAt,
    updatedAt: meta.updatedAt,
    lastStatus: 'stopped',
    usage: {
      ...usage,
      input: 200,
      output: 20,
    },
    costUsd: 0.5,
    costStatus: 'estimated',
    runCount: 2,
    compactionSeq: 0,
    lastRunInput: 100,
    skillKeys: ['a', 'b'],
    memory: '',
    loadedTools: ['x', 'y'],
    someday: 'kept',
    metaVersion: 5,
  });
});

test('runs left behind by an earlier start are closed, others are not', async () => {
  await store.startRun(run());
  await store.writeRun(run({ id: 'live' }));
  await store.writeRun(run({ id: 'cloud', ranOn: 'cloud' }));
  // Of three running runs only r1 is closed: one is named as live and one ran in the cloud.
  expect(await store.reconcileInterruptedRuns(['live'])).toBe(1);
  expect(await store.readRun('r1')).toMatchObject({
    threadId: 't',
    run: { status: 'failed', errorKind: 'interrupted' },
  });
  expect((await store.readRuns('t')).filter((found) => found.status === 'running')).toHaveLength(2);
  expect((await store.readMeta('t'))?.lastStatus).toBe('failed');
  // A run that is still going is answered without a dismissedAt.
  expect(await store.dismissRun('live', 'now')).toEqual(run({ id: 'live', replicaId: 'here' }));
  expect(await store.dismissRun('r1', 'now')).toMatchObject({ dismissedAt: 'now' });
  expect(await store.dismissRun('r1', 'later')).toMatchObject({ dismissedAt: 'now' });
});

test('ids never lead out of the thread folder', async () => {
  // This call throws at once, so it needs a wrapping function; the others reject a promise.
  expect(() => store.dirOf('../x')).toThrow('bad thread id: ../x');
  await expect(store.readRunFile('t', '../../x')).rejects.toThrow('bad run id: ../../x');
  await expect(store.readResult('t', 'a/b')).rejects.toThrow('bad tool call id: a/b');
  await expect(store.readExtract('t', '.env')).rejects.toThrow('bad file id: .env');
  await expect(store.writeRun(run({ id: '../../x' }))).rejects.toThrow('bad run id');
  expect(await store.readRun('../x')).toBeNull();
});

test('texts and files that only the cloud holds come down once', async () => {
  held.set('text t result call', 'long');
  expect(await store.readResult('t', 'call')).toBe('long');
  expect(read('results/call.txt')).toBe('long');
  held.clear();
  // With the remote emptied, the text can only come from the file that the first read left.
  expect(await store.readResult('t', 'call')).toBe('long');
  expect(await store.readExtract('t', 'f.pdf')).toBeNull();
  await store.writeFile('t', 'f.pdf', new Uint8Array(3));
  expect([await store.fileSize('t', 'f.pdf'), await store.fileSize('t', 'g')]).toEqual([3, null]);
  expect([await store.listFiles('t'), await store.listResults('t'), await store.listExtracts('t')]).toEqual([
    ['f.pdf'],
    ['call'],
    [],
  ]);
  await store.deleteThread('t');
  expect(existsSync(file(''))).toBe(false);
  // The fetched result is missing here: keeping a text that came from the remote is not shared
  // back to it.
  expect(kinds()).toEqual(['file', 'delete']);
});

test('what is derived from a transcript is made again only after a change', async () => {
  const count = vi.fn((messages: ThreadMessage[]) => messages.length);
  await store.appendMessage('t', said('a'));
  const path = file('messages.jsonl');
  // Set a minute back, so that the append below moves the modification time as well as the length.
  utimesSync(path, new Date(), new Date(Date.now() - 60_000));
  expect([await store.fromTranscript('t', count), await store.fromTranscript('t', count)]).toEqual([1, 1]);
  expect(count).toHaveBeenCalledTimes(1);
  // Written past the store, so the change has to be noticed from the file itself.
  appendFileSync(path, line(said('b')));
  expect(await store.fromTranscript('t', count)).toBe(2);
  expect(await store.fromTranscript('none', count)).toBe(0);
});

test("a month's spend counts a conversation that spans months by its runs", async () => {
  const ended = { status: 'succeeded', costStatus: 'actual' } as const;
  const april = run({ ...ended, id: 'r0', startedAt: '2026-04-30T23:00:00.000Z', costUsd: 1 });
  const may = run({ ...ended, costUsd: 2 });
  const plan = run({ ...ended, id: 'r2', costUsd: 4, costStatus: 'plan' });
  for (const each of [april, may, plan]) await store.writeRun(each);
  const meta = await store.recordRunEnd(april);
  const spans = { ...meta, createdAt: april.startedAt, updatedAt: '2026-05-03T00:00:00.000Z', costUsd: 3 };
  await store.writeMeta(spans);
  const at = new Date('2026-05-20');
  // Only the May run's 2 counts: April's 1 began before the month, and the plan run's 4 is left
  // out. The conversation's own total of 3 would be too much.
  expect(await store.monthSpendByPersona(['agt_a', 'agt_b'], at)).toEqual(
    new Map([
      ['agt_a', 2],
      ['agt_b', 0],
    ]),
  );
  // A conversation that lies within the month answers its stored total.
  expect(await store.threadMonthSpendUsd({ ...spans, createdAt: '2026-05-01' }, '2026-05')).toBe(3);
  expect(await store.threadMonthSpendUsd(spans, '2026-06')).toBe(0);
  expect(await store.monthSpendUsd('agt_a', at)).toBe(2);
  // Until now the remote gave null and the local count of 2 was used; its own figure takes
  // precedence.
  held.set('spend agt_a', 7 as never);
  expect(await store.monthSpendUsd('agt_a', at)).toBe(7);
});
