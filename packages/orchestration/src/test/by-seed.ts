import { expect, vi } from 'vitest';

type Play = (seed: number, say?: (line: string) => void) => Promise<readonly string[]>;

/** Plays one random life after the other for a while, or the one of `SEED` alone. Each answers what went wrong in it. */
export async function playBySeed(play: Play, forMs: number): Promise<void> {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const given = Number(process.env['SEED']);
  const say = given ? (line: string): void => console.log(line) : undefined;
  const until = performance.now() + forMs;
  let seed = given || Math.floor(Math.random() * 1e6);
  const found: string[] = [];
  let count = 0;
  do {
    found.push(...(await play(seed++, say)));
    count += 1;
  } while (!given && performance.now() < until);
  console.log(`${count} lives from seed ${seed - count}`);
  vi.restoreAllMocks();
  expect(found).toEqual([]);
}
