/*
 * Plays traces against a world of devices and says what did not hold at the end. A trace is either
 * given or made up from a seed; both ways run the steps one at a time, let judge look at the
 * result and end the world whatever happens. A failing trace can then be shrunk by playing shorter
 * ones again.
 */
import type { StandInCloud } from '../../../../../../e2e/stand-ins/cloud/cloud.ts';
import { Chance, type DeviceName, type Kind, nextStep, type Step } from './steps.ts';
import { World } from './world.ts';

export interface Played {
  trace: Step[];
  /** What did not hold at the end. */
  faults: string[];
}

async function judge(world: World): Promise<string[]> {
  const rests = await world.rest();
  const faults = await world.faults();
  if (!rests) faults.push('never rests');
  if (faults.length > 0) return faults;
  // Only a world without faults is restarted, to see whether what the devices keep on disk leads
  // to the same good end.
  for (const on of world.machines.keys()) await world.happen({ on, do: 'restart' });
  await world.rest();
  return (await world.faults()).map((fault) => `after a restart: ${fault}`);
}

export async function play(
  cloud: StandInCloud,
  trace: readonly Step[],
  devices: readonly DeviceName[],
  /** Called after each step, and at the end. */
  watch?: (step: Step | null, world: World) => void,
): Promise<string[]> {
  const world = await World.begin(cloud, devices);
  try {
    for (const step of trace) {
      await world.happen(step);
      watch?.(step, world);
    }
    const faults = await judge(world);
    watch?.(null, world);
    return faults;
  } finally {
    await world.end();
  }
}

const devicesFor = (seed: number, kind: Kind): { all: DeviceName[]; first: DeviceName[] } => {
  const all: DeviceName[] = kind === 'all' || kind === 'three' ? ['A', 'B', 'C'] : ['A', 'B'];
  // With an even seed C is not there at the start, though steps may still name it: seed 4 of kind
  // three begins with A and B, seed 5 with all three.
  return { all, first: seed % 2 === 0 ? all.filter((name) => name !== 'C') : all };
};

/** Lets chance decide what happens. The same seed gives the same steps. */
export async function playAtRandom(cloud: StandInCloud, seed: number, kind: Kind, isRough: boolean): Promise<Played> {
  const chance = new Chance(seed);
  const { all, first } = devicesFor(seed, kind);
  const world = await World.begin(cloud, first);
  const trace: Step[] = [];
  const happen = async (step: Step): Promise<void> => {
    // Noted before it happens, so that a step that throws is part of the trace.
    trace.push(step);
    await world.happen(step);
  };
  let words = 0;
  const step = (): Step | null =>
    nextStep(chance, kind, `w${++words}`, {
      devices: all,
      contents: (on) => [...world.machines.get(on)!.contents().keys()],
      isRough,
    });
  try {
    // Most begin with a few files that everybody has.
    if (chance.is(0.75)) {
      for (let left = 3 + chance.under(3); left > 0; left--) {
        const path = chance.one(['a.md', 'b.md', 'c.txt', 'F/a.md', 'F/c.txt', 'G/a.md', 'F/G/a.md']);
        await happen({ on: 'A', do: 'write', path, word: `w${++words}` });
      }
      await happen({ on: 'A', do: 'calm' });
    }
    // Between 5 and 19 steps; a null from nextStep is not counted.
    for (let left = 5 + chance.under(15); left > 0;) {
      const next = step();
      if (!next) continue;
      left -= 1;
      await happen(next);
    }
    return { trace, faults: await judge(world) };
  } catch (error) {
    // An error becomes a fault, so the trace that led to it is not lost. In play it goes to the
    // caller instead.
    return { trace, faults: [`failed: ${error instanceof Error ? (error.stack ?? error.message) : String(error)}`] };
  } finally {
    // A throw in here would replace the result that is being returned.
    await world.end().catch(() => undefined);
  }
}

/** Leaves out what is not needed for a trace to fail. */
export async function shrink<T>(trace: readonly T[], fails: (trace: T[]) => Promise<boolean>): Promise<T[]> {
  let shortest = [...trace];
  // Tries pieces of half the length, then a quarter, down to single steps. When a piece can go,
  // the next one has slid into its place, so the position stays. If only c matters in a b c d, a b
  // goes first, c d must stay as a pair, and then d goes alone.
  for (let size = Math.max(1, shortest.length >> 1); size >= 1; size >>= 1) {
    for (let at = 0; at + size <= shortest.length;) {
      const less = [...shortest.slice(0, at), ...shortest.slice(at + size)];
      if (await fails(less)) shortest = less;
      else at += size;
    }
  }
  return shortest;
}
