// Somebody types while the ground goes away under the pages. Repeat one: SEED=72 npm run endure -- pages
// (SEED=71,72 for one that fails only after another) or by its steps: TRACE='type 0; blink a.md 300; type 0'
// TIMES=20 repeats the steps, SHRINK=1 leaves out what the fault does not need.
import { expect, test } from 'vitest';
import { BrowserDesk } from './pages/desk.ts';
import { type Step, stepsOf, tell, toldSteps } from './pages/steps.ts';
import { live } from './pages/trace.ts';

const FOR_MS = Number(process.env['MINUTES'] ?? 3) * 60_000;
/** The workspace's own disk, which fills now and then. */
const DISK_MB = 64;
const AT_ONCE = Number(process.env['AT_ONCE'] ?? 3);

/** Leaves out what the fault does not need. */
async function shrink(desk: BrowserDesk, steps: Step[]): Promise<Step[]> {
  for (let size = steps.length >> 1; size >= 1; size >>= 1) {
    for (let at = 0; at < steps.length;) {
      const less = steps.toSpliced(at, size);
      if ((await live(desk, less)).length > 0) steps = less;
      else at += size;
    }
  }
  return steps;
}

interface Plan {
  readonly name: string;
  readonly steps: Step[];
}
function* plans({ SEED, TRACE, TIMES = '1' }: NodeJS.ProcessEnv): Generator<Plan, void> {
  if (TRACE) {
    for (let time = 0; time < Number(TIMES); time++) yield { name: 'the given steps', steps: toldSteps(TRACE) };
    return;
  }
  if (SEED) return yield* SEED.split(',').map((seed) => ({ name: seed, steps: stepsOf(Number(seed)) }));
  const until = performance.now() + FOR_MS;
  for (let seed = Math.floor(Math.random() * 1e6); performance.now() < until; seed++) {
    yield { name: String(seed), steps: stepsOf(seed) };
  }
}

test('whatever happens to a page, nothing that was typed is lost or left unsaid', async () => {
  const { SEED, TRACE, SHRINK } = process.env;
  const coming = plans(process.env);
  const failed: string[] = [];
  let lived = 0;
  let inARow = 0;
  const sit = async (): Promise<void> => {
    let desk = await BrowserDesk.open(DISK_MB);
    let before: string | null = null;
    for (const { name, steps } of coming) {
      const faults = await live(desk, steps).catch((error: Error) => [`broke off: ${error.stack?.slice(0, 900)}`]);
      lived++;
      inARow++;
      if (faults.length > 0) {
        inARow = 0;
        const shortest = SHRINK ? await shrink(desk, steps).catch(() => steps) : steps;
        failed.push(`SEED=${before ? `${before},` : ''}${name}: ${faults.join(', ')}\n  ${tell(shortest)}`);
        console.log(failed.at(-1));
        console.log(desk.app.log().split('\n').slice(-25).join('\n'));
        await desk.close();
        desk = await BrowserDesk.open(DISK_MB);
      }
      before = faults.length > 0 ? null : name;
    }
    await desk.close();
  };
  await Promise.all(Array.from({ length: SEED || TRACE ? 1 : AT_ONCE }, sit));
  console.log(`${lived} traces, ${failed.length} failed, the last ${inARow} in a row held`);
  expect(failed.join('\n\n')).toBe('');
}, 36_000_000);
