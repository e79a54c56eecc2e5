// Repeat one: SEED=72 npm run endure -- orchestration
import { test } from 'vitest';
import { playBySeed } from '../test/by-seed.ts';
import { surprise } from '../test/surprises.ts';

test(
  'scheduled work gets through hours of surprises, and keeps every time and every word',
  () => playBySeed(surprise, 150_000),
  300_000,
);
