/*
 * Measures how long the engine blocks its thread while answering questions about a large
 * workspace. They pass through the engine's real RPC handler over an imitation socket in this same
 * process, while `longestStretch` notes the widest gap between turns of the event loop. The median
 * of a question's rounds gives its line.
 */
import { EventEmitter } from 'node:events';
import type { Engine } from '@corvelane/core/engine/engine';
import { attachEngineRpc } from '@corvelane/core/handlers/window-port';
import { portOver } from '@corvelane/desktop/ports/port';
import type { WebSocket } from 'ws';
import { rpcPortOver } from '../../src/workers/windows/window-rpc.ts';
import { median, verdict } from './figure.ts';
import { pathOf, titleOf } from './large-workspace.ts';
import { ada, withLargeWorkspace } from './on-disk.ts';

const ROUNDS = 5;
const MOST_MS = 100;

/**
 * The round moves the page or the query on, so the links are asked of pages 20 to 24. Renames
 * change the workspace; they come last and use pages from 9000 up.
 */
const QUESTIONS: Readonly<Record<string, (round: number) => [method: string, params: object]>> = {
  'the graph': () => ['graph.data', {}],
  'the tree': () => ['workspace.tree', {}],
  'all tags': () => ['tag.list', {}],
  'the links to a page': (round) => ['backlinks.of', { path: pathOf(round + 20) }],
  'a search': (round) => ['search.query', { query: titleOf(round + 20) }],
  'a rename': (round) => [
    'page.move',
    { from: pathOf(9000 + round), to: pathOf(9000 + round).replace('.md', ' renamed.md'), actor: ada },
  ],
};

/** How long each answer keeps all other work of the engine waiting at a stretch. */
export const measureAnswers = (): Promise<string[]> =>
  withLargeWorkspace(async (engine) => {
    const ask = connect(engine);
    const lines: string[] = [];
    for (const [name, question] of Object.entries(QUESTIONS)) {
      const stretches: number[] = [];
      for (let round = 0; round < ROUNDS; round++) stretches.push(await longestStretch(() => ask(...question(round))));
      const ms = median(stretches);
      lines.push(`${verdict(ms <= MOST_MS)} ${name} holds the engine for ${ms.toFixed(0)} ms (at most ${MOST_MS})`);
    }
    return lines;
  });

/** A window's port whose far end only looks whether an answer came: reading it would hold this process as well. */
function connect(engine: Engine): (method: string, params: object) => Promise<void> {
  const answers = new EventEmitter();
  const socket = Object.assign(new EventEmitter(), {
    readyState: 1,
    pause() {},
    resume() {},
    close() {},
    send(text: string | Buffer) {
      // Of a buffer only the first 200 bytes become text, enough for the id and the outcome.
      // Messages that are no answers don't match and are passed over.
      const [, id, isFine] = /"id":(\d+),"ok":(true|false)/.exec(text.toString('latin1', 0, 200)) ?? [];
      if (id) answers.emit(id, isFine === 'true');
    },
  });
  attachEngineRpc(engine, rpcPortOver(portOver(socket as unknown as WebSocket)));
  let id = 0;
  return async (method, params) => {
    // The executor runs at once, so `id` is already raised when the request below is written, and
    // the listener waits before the engine can answer.
    const answer = new Promise<boolean>((resolve) => answers.once(String(++id), resolve));
    socket.emit('message', Buffer.from(JSON.stringify({ rpc: 'req', id, method, params })), false);
    if (!(await answer)) throw new Error(`${method} failed.`);
  };
}

async function longestStretch(work: () => Promise<void>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  let isOver = false;
  const look = (): void => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (!isOver) setImmediate(look);
  };
  look();
  await work();
  isOver = true;
  // Counts the time since the last turn too; work that blocked to its very end would otherwise go
  // unseen. The turn still pending then runs once and plans no other.
  look();
  return longest;
}
