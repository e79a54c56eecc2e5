// Repeat one: SEED=72 npm run endure -- two-devices
import { test } from 'vitest';
import { playBySeed } from '../test/by-seed.ts';
import { share } from '../test/two-devices.ts';

test(
  'two devices that share their tasks keep each time once, however they are switched and cut off',
  () => playBySeed(share, 100_000),
  300_000,
);
