// node run.ts <first seed> <how many> <kind> [rough] plays traces at random and prints what fails, as short as it gets.
// node run.ts 'A write a.md +w1; A calm; B delete a.md' plays one trace.
import { startCloud } from '../../../../../../e2e/stand-ins/cloud/cloud.ts';
import { letApplicationsDie } from '../lives.ts';
import { play, playAtRandom, shrink } from './play.ts';
import { type Kind, readTrace, tell, tellAll } from './steps.ts';

const [first = '1', count = '10', kind = 'simple', rough] = process.argv.slice(2);
const cloud = await startCloud();
// HABITS is a JSON object laid over the habits of the cloud, for the whole run.
Object.assign(cloud.habits, JSON.parse(process.env['HABITS'] ?? '{}'));
letApplicationsDie();
const say = console.log;
if (!process.env['LOUD']) console.error = () => undefined;

// A seed has no space in it, so a space means traces, one to a line.
if (first.includes(' ')) {
  for (const text of first.split('\n').filter(Boolean))
    say(
      text,
      await play(cloud, readTrace(text), ['A', 'B', 'C'], (step, world) => {
        if (process.env['SHOW']) say(`${step ? tell(step) : 'at the end'}\n${world.describe()}`);
      }),
    );
  process.exit();
}
const seen = new Map<string, number>();
let played = 0;
const seeds = Array.from({ length: Number(count) }, (_, at) => Number(first) + at);
await Promise.all(
  Array.from({ length: Number(process.env['AT_ONCE'] ?? 4) }, async () => {
    // The workers, four unless AT_ONCE says otherwise, share one queue and one cloud. Taking a
    // seed does not wait for anything, so no two get the same.
    for (let seed = seeds.shift(); seed !== undefined; seed = seeds.shift()) {
      const { trace, faults } = await playAtRandom(cloud, seed, kind as Kind, rough !== undefined);
      played += 1;
      if (faults.length === 0) continue;
      // Only the first line names a fault, so differing stacks do not split the count.
      const key = faults[0]!.split('\n')[0]!;
      const times = (seen.get(key) ?? 0) + 1;
      seen.set(key, times);
      say(`seed ${seed}: ${faults.join(' | ').slice(0, 900)}`);
      // The first two of a kind are shrunk, which takes many plays; later ones are just printed
      // and counted.
      if (times > 2) continue;
      const short = await shrink(trace, async (less) => {
        const found = await play(cloud, less, kind === 'three' || kind === 'all' ? ['A', 'B', 'C'] : ['A', 'B']).catch(
          (error: unknown) => [`failed: ${String(error instanceof Error ? error.stack : error)}`],
        );
        // Shorter traces must show the same fault, or shrinking could wander off to another one.
        return found.some((fault) => fault.split('\n')[0] === key);
      });
      say(`  ${tellAll(short)}`);
    }
  }),
);
say(`${played} played`, Object.fromEntries(seen));
process.exit();
