/*
 * Stages two turns in the same thread of a `ThreadStore` kept in a temporary folder, then reads
 * the stored message and meta back to see what each turn wrote.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ThreadStore } from '@corvelane/agents';
import type { EngineClient } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { stageTurn } from './stage-turn.ts';

test('what the person says is in the conversation before the cloud is asked for an answer', async () => {
  const store = new ThreadStore(mkdtempSync(join(tmpdir(), 'stage-')));
  // The engine has no methods, so calling one on it would throw.
  const deps = { store, engine: {} as EngineClient };
  const persona = { id: 'agt_a' };
  await store.setRunsOn('t', { agentId: 'agt_a', runsOn: 'cloud' });

  const message = await stageTurn(deps, {
    threadId: 't',
    persona,
    prompt: 'p'.repeat(200),
    attachments: [{ name: 'dot.png', bytes: new Uint8Array([0x89, 0x50, 0x4e, 0x47]) }],
    contextPaths: ['Plan.md'],
    modelRef: 'openai:gpt',
    scopeFolders: [],
  });
  expect(message.id).toMatch(/^msg-.+-user$/);
  expect(message.parts).toMatchObject([
    { type: 'file', filename: 'dot.png', mediaType: 'image/png' },
    { type: 'file', filename: 'Plan.md' },
    { type: 'text' },
  ]);
  expect(await store.readMessages('t')).toEqual([message]);
  const meta = await store.readMeta('t');
  // The prompt has 200 characters and the title keeps 120 of them; `runsOn`, set beforehand,
  // outlives the change of meta.
  expect(meta).toMatchObject({ title: 'p'.repeat(120), runsOn: 'cloud', runModelRef: 'openai:gpt', scopeFolders: [] });
  expect(meta).not.toHaveProperty('hidden');

  // An empty `modelRef` and a null `scopeFolders` clear the earlier choices, while leaving them
  // out would keep them.
  await stageTurn(deps, { threadId: 't', persona, prompt: 'And now?', modelRef: '', scopeFolders: null });
  const next = await store.readMeta('t');
  expect([next?.title, next?.runModelRef, next?.scopeFolders]).toEqual([meta?.title, undefined, undefined]);
});
