// Repeat one: SEED=72 npm run endure -- two-devices
import { expect, test, vi } from 'vitest';
import { share } from '../test/two-devices.ts';

const FOR_MS = 100_000;

test('two devices that share their tasks keep each time once, however they are switched and cut off', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const given = Number(process.env['SEED']);
  const say = given ? (line: string): void => console.log(line) : undefined;
  const until = performance.now() + FOR_MS;
  let seed = given || Math.floor(Math.random() * 1e6);
  const found: string[] = [];
  let count = 0;
  do {
    found.push(...(await share(seed++, say)));
    count += 1;
  } while (!given && performance.now() < until);
  console.log(`${count} hours of two devices from seed ${seed - count}`);
  vi.restoreAllMocks();
  expect(found).toEqual([]);
}, 300_000);
