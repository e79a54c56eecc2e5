// Repeat one: SEED=72 npm run endure -- orchestration
import { expect, test, vi } from 'vitest';
import { surprise } from '../test/surprises.ts';

const FOR_MS = 150_000;

test('scheduled work gets through hours of surprises, and keeps every time and every word', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const given = Number(process.env['SEED']);
  const say = given ? (line: string): void => console.log(line) : undefined;
  const until = performance.now() + FOR_MS;
  let seed = given || Math.floor(Math.random() * 1e6);
  const found: string[] = [];
  let count = 0;
  do {
    found.push(...(await surprise(seed++, say)));
    count += 1;
  } while (!given && performance.now() < until);
  console.log(`${count} lives from seed ${seed - count}`);
  vi.restoreAllMocks();
  expect(found).toEqual([]);
}, 300_000);
