import { writeFileSync } from 'node:fs';
import {
  type AgentRun,
  type AttentionItem,
  type CloudSyncStatus,
  type EngineEvent,
  RpcError,
} from '@corvelane/protocol';
import { afterEach, expect, test, vi } from 'vitest';
import { openWindow } from './test/window.ts';

type Window = Awaited<ReturnType<typeof openWindow>>;
const windows: Window[] = [];
afterEach(async () => {
  for (const window of windows.splice(0)) await window.close();
});
async function opened(...given: Parameters<typeof openWindow>): Promise<Window> {
  const window = await openWindow(...given);
  windows.push(window);
  return window;
}
async function connected(...given: Parameters<typeof openWindow>): Promise<Window> {
  const window = await opened(...given);
  await window.engine.connect();
  return window;
}

const run = (change: Partial<AgentRun> = {}): AgentRun => ({
  id: 'run-1',
  agentId: 'agt_scout',
  threadId: 'thread-1',
  trigger: 'chat',
  status: 'running',
  startedAt: '2026-05-01T10:00:00.000Z',
  costUsd: 0,
  costStatus: 'estimated',
  touchedPages: [],
  title: '',
  ...change,
});
const text = (words: string): EngineEvent => ({
  type: 'run.text',
  runId: 'run-1',
  threadId: 'thread-1',
  agentId: 'agt_scout',
  text: words,
});

test('nothing is asked before there is an engine, and whoever connects twice has one port', async () => {
  const { engine, ports } = await opened();
  await expect(engine.refreshTree()).rejects.toMatchObject({ code: 'engine-not-started' });
  await Promise.all([engine.connect(), engine.connect()]);
  await engine.connect();
  expect([ports(), engine.connectionId(), engine.ready()]).toEqual([1, 1, true]);
});

test('a window that was cut off from its engine says so to whoever waits, and finds its way back', async () => {
  const { engine, cutOff } = await connected({ 'cloud.usage': () => new Promise(() => {}) });
  const asked = engine.client['cloud.usage']({ window: 'today' });
  cutOff();
  await expect(asked).rejects.toThrow('The connection to the workspace was lost.');
  await vi.waitFor(() => expect([engine.ready(), engine.connectionId()]).toEqual([true, 2]), 20_000);
  await engine.refreshTree();
});

test('a window of another version is told so', async () => {
  const { engine } = await opened({
    'workspace.open': () => {
      throw new RpcError('other version', 'protocol-mismatch');
    },
  });
  await expect(engine.connect()).rejects.toThrow('other version');
  expect(engine.unavailableSentence()).toMatch(/different versions/);
  await expect(engine.refreshTree()).rejects.toMatchObject({ code: 'protocol-mismatch' });
});

test('a frame cannot pass itself off as the engine', async () => {
  const { engine, page, ports } = await opened();
  const foreign = new MessageChannel();
  const data = { type: 'corvelane:engine-port' };
  const connecting = engine.connect();
  page.dispatchEvent(Object.assign(new Event('message'), { data, ports: [foreign.port1], source: {} }));
  await connecting;
  foreign.port2.close();
  expect([engine.ready(), ports()]).toEqual([true, 1]);
});

test('the tree follows changes made anywhere', async () => {
  const { engine, file } = await connected();
  await engine.createPage('Plan.md');
  expect(engine.pageList()).toEqual(['Plan.md']);
  writeFileSync(file('Dropped.md'), 'from elsewhere');
  await engine.createFolder('Notes');
  expect([engine.resolveLink('dropped'), engine.folderList()]).toEqual(['Dropped.md', ['Notes']]);
});

test('the engine is lost and comes back: requests end, events arrive once, listeners stay', async () => {
  const never = new Promise<never>(() => {});
  const { engine, loseEngine, bringEngineBack, workspace } = await connected({ 'graph.data': () => never });
  const events: string[] = [];
  const returns = vi.fn();
  engine.onEngineEvent(({ type }) => events.push(type));
  engine.onReconnect(returns);
  const waiting = engine.graphData();
  waiting.catch(() => {});

  await loseEngine();
  await expect(waiting).rejects.toThrow('The workspace engine stopped.');
  expect([engine.ready(), engine.engineExited()]).toEqual([false, true]);
  await expect(engine.search('plan')).rejects.toMatchObject({ code: 'engine-exited' });

  await bringEngineBack();
  workspace().events.emit({ type: 'hold.overtaken' });
  await vi.waitFor(() => expect(events).toContain('hold.overtaken'), 20_000);
  expect(events.filter((type) => type === 'hold.overtaken')).toHaveLength(1);
  expect([returns.mock.calls.length, engine.connectionId(), engine.engineExited()]).toEqual([1, 2, false]);
});

test('a chat streams once, also after a connection that failed late', async () => {
  let refuse = true;
  const { engine, workspace, activity } = await opened({
    'agent.list': () => {
      if (!refuse) return { personas: [], shadowed: [], duplicated: [] };
      refuse = false;
      throw new Error('not yet');
    },
  });
  await expect(engine.connect()).rejects.toThrow('not yet');
  await engine.connect();

  const conversation = engine.store.of('thread-1');
  const { events } = workspace();
  events.emit({ type: 'run.updated', run: run() });
  events.emit(text('Hel'));
  events.emit(text('lo'));
  events.emit({ ...text('unseen'), threadId: 'thread-2' } as EngineEvent);
  await vi.waitFor(() => expect(conversation.live()).toEqual([{ kind: 'text', text: 'Hello' }]), 20_000);
  expect(engine.store.peek('thread-2')).toBeNull();
  expect(activity.entries()).toMatchObject([{ kind: 'agent', id: 'run-1', label: 'agt_scout' }]);

  events.emit({ type: 'run.updated', run: run({ status: 'succeeded' }) });
  await vi.waitFor(() => expect(activity.count()).toBe(0), 20_000);
});

test('a run that ended while the engine was away is not shown as running', async () => {
  const ended = run({ status: 'failed' });
  const { engine, workspace, loseEngine, bringEngineBack } = await connected({
    'run.list': () => ({ runs: engine.connectionId() > 1 ? [ended] : [] }),
  });
  workspace().events.emit({ type: 'run.updated', run: run() });
  await vi.waitFor(() => expect(engine.runningRunId('thread-1')).toBe('run-1'), 20_000);
  await loseEngine();
  await bringEngineBack();
  await engine.settled();
  expect(engine.runningRunId('thread-1')).toBeNull();
});

test('a message that could not be sent stays, and can be sent again', async () => {
  const sent: unknown[] = [];
  const meta = { id: 'x', agentId: 'agt_scout', createdAt: '', updatedAt: '' };
  const { engine } = await connected({
    'agent.run': async ({ prompt, threadId, attachments, openPath }) => {
      sent.push([prompt, attachments?.[0]?.name, openPath]);
      if (sent.length === 1) throw new Error('No model answers.');
      return { run: run({ threadId: threadId!, status: 'succeeded' }), responseText: 'Hi' };
    },
    'thread.get': () => ({
      meta: { ...meta, title: '' } as never,
      messages: [{ id: 'm1', role: 'user', parts: [] }],
      runs: [run({ status: 'succeeded' })],
    }),
    'thread.context': () => ({ used: 1, usable: 2, window: null, soft: 2, modelRef: '', external: false }),
  });
  const { chat } = engine;
  const attachments = [new File(['a'], 'a.txt', { type: 'text/plain' })];
  const first = engine.runAgent('agt_scout', 'Hello', { attachments, openPath: 'Plan.md' });
  expect([chat.busy(), chat.messages().length]).toEqual([true, 1]);
  await expect(first).rejects.toThrow('No model answers.');
  expect([chat.busy(), chat.sendError(), chat.messages().length]).toEqual([false, 'No model answers.', 1]);

  await engine.retryLastSend(chat.threadId());
  expect(sent).toEqual(Array(2).fill(['Hello', 'a.txt', 'Plan.md']));
  expect([chat.sendError(), chat.messages().map(({ id }) => id), chat.live()]).toEqual([null, ['m1'], []]);
});

test('a task follows what another device writes on its page', async () => {
  const task = {
    id: 'tsk_water',
    name: 'Water',
    prompt: '',
    path: 'team:Tasks/Water.md',
    subtasks: [],
    attachments: [],
  };
  const state = {
    exceptions: [],
    requireReview: false,
    enabled: true,
    lastFiredAt: null,
    nextDueAt: null,
    missedAt: null,
  };
  let cloud = true;
  const { engine, workspace } = await connected({
    'task.list': () => ({ tasks: [{ ...task, ...state, ...(cloud && { cloud }) }], orphans: [], broken: [] }),
    'occurrence.list': () => ({ occurrences: [], elsewhere: [] }),
  });
  await vi.waitFor(() => expect(engine.deviceTasks()[0]?.cloud).toBe(true), 20_000);
  cloud = false;
  workspace().events.emit({ type: 'page.changed', path: task.path, origin: 'external' });
  await vi.waitFor(() => expect(engine.deviceTasks()[0]?.cloud).toBeUndefined(), 20_000);
});

test('an open page follows the rename of its folder, whose own page takes the new name', async () => {
  const { engine, toasts } = await connected();
  await engine.createFolder('A');
  await engine.createPage('A/A.md');
  await engine.createPage('A/Deep #1.md');
  const moved: string[] = [];
  const shown: string[] = [];
  engine.addPathLifecycleListener({ moved: (...move) => moved.push(move.join(' ')) });
  const show = (path: string) => shown.push(path);
  engine.useNavigation({ navigate: show, open: show, leave: () => shown.push('left') });
  engine.openPage('A/A.md');

  await engine.renameFolder('A', 'B');
  expect(moved).toEqual(['A B folder', 'B/A.md B/B.md page']);
  expect(engine.openPath()).toBe('B/B.md');
  expect(engine.pageList()).toContain('B/B.md');
  await engine.deleteFolder('B');
  expect([engine.openPath(), shown, engine.trash().length > 0]).toEqual([null, ['B/A.md', 'B/B.md', 'left'], true]);
  expect(toasts).toEqual([
    { kind: 'info', message: 'Links to "Deep #1" will not work because the name contains # or ^.' },
  ]);
});

test('files that cannot be taken are counted', async () => {
  const { engine, root, toasts } = await connected();
  writeFileSync(`${root}/one.txt`, '1');
  const onDisk = Object.assign(new File([], 'one.txt'), { path: `${root}/one.txt` });
  await engine.importFiles([onDisk, new File([], 'made in the page')], '');
  expect(toasts).toEqual([{ kind: 'error', message: 'Added 1 file. 1 could not be added.' }]);
});

test('what syncs while the window still asks what waits stands in its log, too', async () => {
  const entry = (path: string) => ({ at: '2026-03-05T09:00:00.000Z', path, event: 'uploaded' }) as const;
  const waiting = Promise.withResolvers<{ items: AttentionItem[] }>();
  const { engine, workspace } = await connected({
    'cloud.status': () => ({ workspaceId: 'w' }) as CloudSyncStatus,
    'cloud.activity': () => ({ entries: [entry('one.md')] }),
    'cloud.attention': () => waiting.promise,
  });
  const paths = () => engine.cloudActivityLog().map(({ path }) => path);
  await vi.waitFor(() => expect(paths()).toEqual(['one.md']), 20_000);
  workspace().events.emit({ type: 'cloud.activity', entry: entry('two.md') });
  waiting.resolve({ items: [{ id: 'a' } as AttentionItem] });
  await vi.waitFor(() => expect(engine.cloudAttention()).toHaveLength(1), 20_000);
  expect(paths()).toEqual(['one.md', 'two.md']);
});

test('only what newly needs attention is told', async () => {
  const items = [{ id: 'old' }] as AttentionItem[];
  const status = { workspaceId: 'w', workspaceName: 'Ours' } as CloudSyncStatus;
  const named = vi.fn(({ name }: { name: string }) => ({ ...status, workspaceName: name }));
  const { engine, workspace } = await connected({
    'cloud.status': () => status,
    'cloud.activity': () => ({ entries: [] }),
    'cloud.attention': () => ({ items: [...items] }),
    'cloud.named': named,
  });
  const arrived: string[] = [];
  engine.onAttentionArrived((news) => arrived.push(...news.map(({ id }) => id)));
  await vi.waitFor(() => expect(engine.cloudAttention()).toHaveLength(1), 20_000);
  items.push({ id: 'new' } as AttentionItem);
  workspace().events.emit({ type: 'cloud.status', status });
  await vi.waitFor(() => expect(arrived).toEqual(['new']), 20_000);

  await engine.adoptCloudName([{ id: 'w', name: 'Ours' }]);
  await engine.adoptCloudName([{ id: 'w', name: 'Theirs' }]);
  expect([named.mock.calls.length, engine.cloudSyncStatus()?.workspaceName]).toEqual([1, 'Theirs']);
});
