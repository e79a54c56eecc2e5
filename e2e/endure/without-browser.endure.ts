// The lives of "pages" without a browser, many at a time. Repeat one: SEED=72 npm run endure -- without-browser, or by
// its steps: TRACE='type 0; kill 0; type 0'. SEEDS=… says how many follow it, TIMES=… repeats the same one, SHRINK=1 leaves
// out what the fault does not need, LOG=1 shows what the application says.
import { letApplicationsDie } from '@corvelane/core/replica/test/lives';
import { shrink } from '@corvelane/core/replica/test/world/play';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { PlainDesk } from './pages/plain-desk.ts';
import { type Step, stepsOf, tell, toldSteps } from './pages/steps.ts';
import { live } from './pages/trace.ts';

const { SEED, SEEDS, TIMES, TRACE, SHRINK, LOG } = process.env;
const first = Number(SEED ?? Math.floor(Math.random() * 1e6));
const count = Number(TIMES ?? SEEDS ?? (SEED || TRACE ? 1 : 500));
const AT_ONCE = Number(process.env['AT_ONCE'] ?? 20);

let stopKilling: () => void;
beforeAll(() => {
  if (!LOG) for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  stopKilling = letApplicationsDie();
});
afterAll(() => stopKilling());

async function faultsOf(steps: readonly Step[]): Promise<string[]> {
  const desk = await PlainDesk.open();
  try {
    return await live(desk, steps);
  } catch (error) {
    return [`broke off: ${(error as Error).stack?.slice(0, 900)}`];
  } finally {
    await desk.close();
  }
}

test(`whatever happens to a page, nothing that was typed is lost or left unsaid, from seed ${first}`, async () => {
  const failed: string[] = [];
  const seeds = Array.from({ length: count }, (_, at) => (TIMES ? first : first + at));
  await fewAtATime(seeds, AT_ONCE, async (seed) => {
    const steps = TRACE ? toldSteps(TRACE) : stepsOf(seed);
    const faults = await faultsOf(steps);
    if (faults.length === 0) return;
    const short = SHRINK ? await shrink(steps, async (less) => (await faultsOf(less)).length > 0) : steps;
    failed.push(`SEED=${seed}: ${faults.join(', ')}\n  ${tell(short)}`);
    console.log(failed.at(-1));
  });
  expect(failed.join('\n\n')).toBe('');
}, 3_600_000);
