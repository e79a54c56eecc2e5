/*
 * Parses hand-made events with the two unions, then posts enveloped ones through a Node message
 * channel, where `isEventEnvelope` picks them out of other messages. No schema runs on the port,
 * since that guard looks at the channel alone.
 */
import { MessageChannel } from 'node:worker_threads';
import { expect, test } from 'vitest';
import { isEventEnvelope, type EngineEventEnvelope } from './event-envelope.ts';
import { EngineEvent, RunStreamEvent } from './events.ts';

test('a streamed event loses what its schema does not name, and other kinds are refused', () => {
  const text = { type: 'run.text', runId: 'r', threadId: 't', agentId: 'a', text: 'Hello' };
  // An unknown key is dropped rather than refused, so parsing gives back just the five named
  // fields.
  expect(RunStreamEvent.parse({ ...text, extra: 1 })).toEqual(text);
  expect(RunStreamEvent.safeParse({ type: 'run.text' }).success).toBe(false);
  // The type alone decides here: the next line shows that the wider union takes the same object.
  expect(RunStreamEvent.safeParse({ type: 'tree.changed' }).success).toBe(false);
  expect(EngineEvent.safeParse({ type: 'tree.changed' }).success).toBe(true);
});

test('a key of an editor context has at most 64 characters', () => {
  const context = (length: number) => ({
    type: 'plugin.editorContext',
    pluginId: 'p',
    key: 'k'.repeat(length),
    value: '',
  });
  expect(EngineEvent.safeParse(context(64)).success).toBe(true);
  expect(EngineEvent.safeParse(context(65)).success).toBe(false);
});

test('events reach the other end of a port in order, beside other traffic', async () => {
  const { port1, port2 } = new MessageChannel();
  const seen: string[] = [];
  const ended = new Promise<void>((resolve) => {
    port2.on('message', (message: unknown) => {
      // The `rpc` answer below has no `channel` and is skipped; reading `event.type` from it would
      // throw.
      if (!isEventEnvelope(message)) return;
      seen.push(message.event.type);
      if (message.event.type === 'settings.changed') resolve();
    });
  });
  const post = (event: EngineEvent) => port1.postMessage({ channel: 'event', event } satisfies EngineEventEnvelope);
  post({ type: 'page.changed', path: 'a.md', origin: 'local' });
  port1.postMessage({ rpc: 'res', id: 1, ok: true, result: {} });
  // Must be posted last, because its arrival ends the wait and the port is closed after that.
  post({ type: 'settings.changed' });
  await ended;
  port1.close();
  expect(seen).toEqual(['page.changed', 'settings.changed']);
});
