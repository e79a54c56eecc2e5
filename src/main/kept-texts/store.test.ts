import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { KeptTextStore } from './store.ts';

const kept = (text: string, id = 'one') => ({
  id,
  workspace: 'home',
  kind: 'page' as const,
  name: 'Notes/Plan.md',
  text,
  base: '',
});

test('a text is kept for its workspace until it is dropped, the latest form of each', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kept-'));
  const texts = new KeptTextStore(folder);
  expect(await texts.list('home')).toEqual([]);
  await Promise.all([kept('a'), kept('ab'), kept('c', 'two')].map((text) => texts.keep(text)));
  await texts.drop('home', 'two');
  const again = new KeptTextStore(folder);
  expect([await again.list('home'), await again.list('office')]).toEqual([[kept('ab')], []]);
});

test('a text that this device has no room for either is held, and written as soon as there is', async () => {
  const quiet = vi.spyOn(console, 'warn').mockReturnValue();
  const folder = join(mkdtempSync(join(tmpdir(), 'kept-')), 'texts');
  writeFileSync(folder, ''); // nothing can be written below a file
  const texts = new KeptTextStore(folder);
  expect(await texts.keep(kept('a'))).toBe(false);
  expect(texts.nowhere()).toEqual(['Plan']);
  rmSync(folder);
  await vi.waitFor(() => expect(texts.nowhere()).toEqual([]), 20_000);
  expect(await new KeptTextStore(folder).list('home')).toEqual([kept('a')]);
  quiet.mockRestore();
});
