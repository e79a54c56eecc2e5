import { readFileSync } from 'node:fs';
import { afterEach, expect, test } from 'vitest';
import { openWindow } from '../app/engine/test/window.ts';
import { agentChanges } from './agent-changes.ts';

let window: Awaited<ReturnType<typeof openWindow>>;
afterEach(() => window.close());

test('a new agent never replaces a page', async () => {
  window = await openWindow();
  const { engine, root } = window;
  await engine.connect();
  const { createAgent } = agentChanges(engine);
  await engine.createFolder('team:Agents');
  const { id, path } = await createAgent('Writer');
  expect(path).toBe('team:Agents/Writer.md');
  const page = `${root}/Team/Agents/Writer.md`;
  expect(readFileSync(page, 'utf8')).toBe(`---\nid: ${id}\nspaces: []\ntrusted: false\nskills: []\n---\n`);
  await expect(createAgent('Writer')).rejects.toMatchObject({ code: 'name_taken' });
  expect(readFileSync(page, 'utf8')).toContain(id);
});
