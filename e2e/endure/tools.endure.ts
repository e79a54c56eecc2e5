// An agent and its tasks use a connector and a plugin while anything may fail. SEED=72 npm run endure -- tools repeats one
// life, SEEDS=… says how many follow it, DEEDS='ask shed; kill; start' lives through these, SHRINK=1 leaves out what the
// fault does not need.
import { shrink } from '@corvelane/core/replica/test/world/play';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import { expect, test } from 'vitest';
import { deedsOf, tellDeeds, toldDeeds } from './tools/deeds.ts';
import { live } from './tools/workshop.ts';

const { SEED, SEEDS, DEEDS, SHRINK } = process.env;
const first = Number(SEED ?? Math.floor(Math.random() * 1e6));
const count = Number(SEEDS ?? (SEED || DEEDS ? 1 : 60));
const AT_ONCE = 3;

test(`whatever happens to tools, all that was said and done stands in its conversation, from seed ${first}`, async () => {
  const failed: string[] = [];
  const seeds = Array.from({ length: count }, (_, at) => first + at);
  await fewAtATime(seeds, AT_ONCE, async (seed) => {
    const deeds = DEEDS ? toldDeeds(DEEDS) : deedsOf(seed);
    const faults = await live(deeds);
    if (faults.length === 0) return;
    const short = SHRINK ? await shrink(deeds, async (less) => (await live(less)).length > 0) : deeds;
    failed.push(`seed ${seed}: ${faults.join(', ')}\n  ${tellDeeds(short)}`);
    console.log(failed.at(-1));
  });
  expect(failed).toEqual([]);
}, 1_200_000);
