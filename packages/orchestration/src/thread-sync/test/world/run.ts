// Plays conversations on several devices, for whoever looks for the reason of a fault:
//   node packages/orchestration/src/thread-sync/test/world/run.ts 17 200 all       (seeds 17 to 216 of that kind)
//   node packages/orchestration/src/thread-sync/test/world/run.ts "A say; A end"   (one trace, step by step)
import { letApplicationsDie } from '@corvelane/core/replica/test/lives';
import { shrink } from '@corvelane/core/replica/test/world/play';
import { generate, type Kind, KINDS, play, readTrace, tellAll } from './play.ts';
import { NAMES } from './world.ts';

console.error = () => undefined;
letApplicationsDie();
const [given = '1', count = '50', kinds = Object.keys(KINDS).join()] = process.argv.slice(2);
if (/[a-z]/.test(given)) {
  await play(readTrace(given), given.includes('C ') ? NAMES : NAMES.slice(0, 2), console.log);
} else {
  const known = new Map<string, string>();
  for (const kind of kinds.split(',') as Kind[]) {
    let failed = 0;
    for (let seed = Number(given); seed < Number(given) + Number(count); seed++) {
      const { trace, names } = generate(seed, kind);
      const [fault] = await play(trace, names);
      if (!fault) continue;
      failed += 1;
      const form = fault.split('\n')[0]!.replaceAll(/\b[rcm]?[ABC]\b|[rcm][ABC]?\d+\S*|w\d+\S*|t\d\S*|\d+/g, '_');
      if (known.has(form)) continue;
      const isIt = async (less: typeof trace): Promise<boolean> =>
        (await play(less, names)).some((each) => each.slice(0, 12) === fault.slice(0, 12));
      const short = tellAll(await shrink(trace, isIt));
      known.set(form, short);
      console.log(`${kind} ${seed}: ${fault.slice(0, 600)}\n  ${short}`);
    }
    console.log(`${kind}: ${failed} of ${count} fail`);
  }
}
process.exit();
