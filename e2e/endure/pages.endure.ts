// Somebody types while the ground goes away under the pages. Repeat one: SEED=72 npm run endure -- pages
// or by its steps: TRACE='type 0; blink a.md 300; type 0' npm run endure -- pages
import { expect, test } from 'vitest';
import { Desk } from './pages/desk.ts';
import { type Step, stepsOf, tell, toldSteps } from './pages/steps.ts';
import { live } from './pages/trace.ts';

const FOR_MS = Number(process.env['MINUTES'] ?? 3) * 60_000;
/** The workspace's own disk, which fills now and then. */
const DISK_MB = 64;
const AT_ONCE = Number(process.env['AT_ONCE'] ?? 3);

/** Leaves out what the fault does not need. */
async function shrink(desk: Desk, steps: Step[]): Promise<Step[]> {
  for (let size = steps.length >> 1; size >= 1; size >>= 1) {
    for (let at = 0; at < steps.length;) {
      const less = steps.toSpliced(at, size);
      if ((await live(desk, less)).length > 0) steps = less;
      else at += size;
    }
  }
  return steps;
}

test('whatever happens to a page, nothing that was typed is lost or left unsaid', async () => {
  const { SEED, TRACE, SHRINK } = process.env;
  const first = Number(SEED ?? Math.floor(Math.random() * 1e6));
  const until = performance.now() + FOR_MS;
  const failed: string[] = [];
  let seed = first;
  const sit = async (): Promise<void> => {
    let desk = await Desk.open(DISK_MB);
    let before = '';
    do {
      const mine = seed++;
      const steps = TRACE ? toldSteps(TRACE) : stepsOf(mine);
      const faults = await live(desk, steps).catch((error: Error) => [`broke off: ${error.message.slice(0, 300)}`]);
      if (faults.length === 0) {
        before = tell(steps);
        continue;
      }
      const shortest = SHRINK ? await shrink(desk, steps).catch(() => steps) : steps;
      failed.push(`seed ${mine}: ${faults.join(', ')}\n  ${tell(shortest)}\n  after: ${before}`);
      console.log(failed.at(-1));
      await desk.close();
      desk = await Desk.open(DISK_MB);
      before = '';
    } while (!SEED && !TRACE && performance.now() < until);
    await desk.close();
  };
  await Promise.all(Array.from({ length: SEED || TRACE ? 1 : AT_ONCE }, sit));
  console.log(`${seed - first} traces from seed ${first}, ${failed.length} failed`);
  expect(failed.join('\n\n')).toBe('');
}, 36_000_000);
