/*
 * Makes a random but repeatable life for a `World` out of a seed and a profile, and tells what no
 * longer holds at its end. `live` draws each step while looking at what the devices hold at that
 * moment, and keeps it in a trace. `relive` plays such a trace without drawing steps, so it needs
 * the same seed and profile to set up the same world. `shrink` replays ever shorter traces through
 * `relive` and keeps those that still show one of the faults.
 */
import { wordAt } from './machine.ts';
import { type Circumstances, type Name, type Step, World } from './world.ts';

/** Few names find the most: everybody works on the same things. */
const FILES = ['a.md', 'b.md', 'c.txt', 'F/a.md', 'F/c.txt', 'G/a.md', 'F/G/a.md'];
const FOLDERS = ['F', 'G', 'F/G', 'H'];

/**
 * A word is drawn with equal chance from its line, so repeating it makes it likelier: `basic` has
 * nine words, two of them `round`, which gives a round 2 times in 9.
 */
const KINDS = {
  basic: 'write write move delete folder watch round round calm',
  outside: 'write save replace move mv swap rm delete folder watch round round calm',
  closed: 'write save replace move mv swap rm delete folder watch round stop start restart calm',
  restore: 'write move delete delete restore restore folder watch round round calm forget revive',
  editor: 'write save open open type type type close mv move watch round calm rm restart',
  mounts: 'write write save mv move delete unmount mount watch watch round round calm restart',
  three: 'write write save mv move swap delete rm folder watch round round calm forget exclude restart',
  all: 'write write write round round round save replace move mv swap rm delete restore folder watch stop start restart calm forget revive open type close',
};
export type Profile = keyof typeof KINDS;
export const PROFILES = Object.keys(KINDS) as Profile[];

class Chance {
  #state: number;
  constructor(seed: number) {
    // This generator would stay at zero for good once its state is zero, so seed 0 starts from 1.
    this.#state = (seed * 2_654_435_761) >>> 0 || 1;
    // A small state gives tiny first numbers: from 1 the first draw is 270369 / 2 ** 32, about
    // 0.00006. Skipping five lets the bits spread.
    for (let skipped = 0; skipped < 5; skipped++) this.next();
  }
  next(): number {
    let x = this.#state;
    x ^= x << 13;
    x ^= (x >>> 0) >>> 17;
    x ^= x << 5;
    // The bit operators leave a signed number; without `>>> 0` half of the draws would be
    // negative.
    this.#state = x >>> 0;
    return this.#state / 2 ** 32;
  }
  under = (limit: number): number => Math.floor(this.next() * limit);
  one = <T>(list: readonly T[]): T => list[this.under(list.length)]!;
  is = (part: number): boolean => this.next() < part;
}

/**
 * The chances apply one after another: 20 % are cut, 15 % of the other 80 % are killed (12 %), and
 * a quarter of the remaining 68 % get a step in between (17 %), unless that draw comes to nothing.
 */
function mishap(chance: Chance, another: (() => Step | null) | null): Partial<Step> {
  if (chance.is(0.2)) return { cut: 1 + chance.under(8), isLost: chance.is(0.6) };
  if (chance.is(0.15)) return { kill: 1 + chance.under(40) };
  const step = chance.is(0.25) ? another?.() : null;
  return step ? { meanwhile: { at: chance.under(8), step } } : {};
}

/**
 * Null means that this draw came to nothing and the caller draws again. `isInside` keeps a step
 * within a round from carrying another one. The inner step may use the same `word`, since the
 * round itself writes none.
 */
function nextStep(chance: Chance, profile: Profile, world: World, word: string, isInside = false): Step | null {
  const on = chance.one([...world.machines.keys()]);
  const what = chance.one(KINDS[profile].split(' '));
  const there = world.machines.get(on)!.list();
  // The length is asked first because `one` has nothing to give for an empty list.
  const some = (): string => (there.length > 0 && chance.is(0.85) ? chance.one(there) : chance.one(FILES));
  switch (what) {
    case 'calm':
      return chance.is(0.3) ? { on, do: what } : null;
    case 'forget':
      return { on: 'cloud', do: 'forget feed' };
    case 'revive':
      return { on: 'cloud', do: 'restore' };
    case 'exclude':
      return chance.is(0.2) ? { on, do: what, path: chance.one(['F', 'G']) } : null;
    case 'type':
      return { on, do: what, word };
    case 'folder':
      return { on, do: what, path: chance.one(FOLDERS) };
    case 'write':
    case 'save':
    case 'replace':
      return { on, do: what, path: chance.is(0.5) ? some() : chance.one(FILES), word };
    case 'swap':
      return { on, do: what, path: some(), to: some() };
    case 'move':
    case 'mv': {
      const path = some();
      // The name decides the kind: `F/a.md` has a dot and goes to a file name, `F/G` has none and
      // goes to a folder name.
      return { on, do: what, path, to: chance.one(path.includes('.') ? FILES : FOLDERS) };
    }
    case 'delete':
    case 'rm':
    case 'open':
      return { on, do: what, path: some() };
    case 'restore':
      return { on, do: what, path: chance.one(FILES) };
    case 'watch':
      return { on, do: what, ...(chance.is(0.3) && { to: 'backwards' }) };
    case 'round':
      return { on, do: what, ...mishap(chance, isInside ? null : () => nextStep(chance, profile, world, word, true)) };
  }
  return { on, do: what };
}

export interface Outcome {
  seed: number;
  profile: Profile;
  trace: Step[];
  faults: string[];
}

/** Everything that the seed decides before the first step. */
function setting(seed: number, profile: Profile): [names: Name[], circumstances: Circumstances] {
  const isCrowded = profile === 'three' || profile === 'all';
  const habits = { feedPage: seed % 3 ? 50 : 3, entriesAsRead: seed % 4 === 1, restoresAsOne: seed % 4 === 2 };
  return [isCrowded ? ['A', 'B', 'C'] : ['A', 'B'], { late: isCrowded ? seed % 2 : 0, habits }];
}

/** Lives through one random trace. */
export async function live(seed: number, profile: Profile): Promise<Outcome> {
  const chance = new Chance(seed);
  const world = await World.open(...setting(seed, profile));
  const trace: Step[] = [];
  try {
    const length = 5 + chance.under(25);
    let words = 0;
    const take = async (step: Step): Promise<void> => {
      trace.push(step);
      await happen(world, step);
    };
    // Most begin with a few files that everybody has.
    if (chance.is(0.75)) {
      for (let count = 3 + chance.under(3); count > 0; count--) {
        await take({ on: 'A', do: 'write', path: chance.one(FILES), word: wordAt(++words) });
      }
      await take({ on: 'A', do: 'calm' });
    }
    // Neither the opening files nor empty draws count towards `length`, which is 5 to 29.
    for (const begun = trace.length; trace.length < begun + length;) {
      const step = nextStep(chance, profile, world, wordAt(++words));
      if (step) await take(step);
    }
    return { seed, profile, trace, faults: await faultsOf(world) };
  } finally {
    await world.close();
  }
}

/** The same steps once more. */
export async function relive(
  { seed, profile, trace }: Omit<Outcome, 'faults'>,
  look?: (step: Step | null, world: World) => Promise<void>,
): Promise<string[]> {
  const world = await World.open(...setting(seed, profile));
  try {
    for (const step of trace) {
      await happen(world, step);
      await look?.(step, world);
    }
    const faults = await faultsOf(world);
    await look?.(null, world);
    return faults;
  } finally {
    await world.close();
  }
}

/**
 * `World` knows no `calm`: it is a settling, and the slate of who was busy is wiped only if that
 * came to rest.
 */
async function happen(world: World, step: Step): Promise<void> {
  if (step.do !== 'calm') return world.happen(step);
  if (await world.settle()) world.calm();
}

async function faultsOf(world: World): Promise<string[]> {
  // Must come before `faults`, which reads the running device of each machine, and settling starts
  // them all.
  const isAtRest = await world.settle();
  const faults = await world.faults();
  return isAtRest ? faults : [...faults, 'it never rests'];
}

/** The shortest trace that fails in the same way. */
export async function shrink({ trace, faults, ...world }: Outcome): Promise<Step[]> {
  // One fault in common is enough. An error thrown on the way counts by its text, so it matches
  // only if that text was among the faults.
  const fails = async (steps: Step[]): Promise<boolean> => {
    const found = await relive({ ...world, trace: steps }).catch((error: unknown) => [String(error)]);
    return found.some((fault) => faults.includes(fault));
  };
  let shortest = [...trace];
  // Ten steps are tried in pieces of 5, 3, 2 and 1. The jump from 1 to 0 ends the loop, as
  // rounding up half of 1 gives 1 again.
  for (let size = Math.ceil(trace.length / 2); size >= 1; size = size === 1 ? 0 : Math.ceil(size / 2)) {
    // After a successful cut `at` stays, because the following steps have moved up to it.
    for (let at = 0; at < shortest.length;) {
      const less = shortest.toSpliced(at, size);
      if (await fails(less)) shortest = less;
      else at += size;
    }
  }
  // With no more steps to lose, each round tries to lose its mishap. The length stays the same
  // here, so the positions remain valid.
  for (const [at, step] of shortest.entries()) {
    const { cut: _, isLost: __, kill: ___, meanwhile: ____, ...plain } = step;
    if (Object.keys(plain).length === Object.keys(step).length) continue;
    const less = shortest.with(at, plain);
    if (await fails(less)) shortest = less;
  }
  return shortest;
}

/**
 * A round with `cut` 3 and `isLost` on A reads `A round (cut at request 3, answer lost)`.
 * `meanwhile.at` counts from 0 and is told from 1.
 */
export const tell = ({ on, do: what, path, to, word, cut, isLost, kill, meanwhile }: Step): string =>
  [
    on,
    what,
    path,
    to && (what === 'watch' ? to : `-> ${to}`),
    word && `+${word}`,
    cut && `(cut at request ${cut}${isLost ? ', answer lost' : ''})`,
    kill && `(killed at step ${kill})`,
    meanwhile && `(during request ${meanwhile.at + 1}: ${tell(meanwhile.step)})`,
  ]
    .filter(Boolean)
    .join(' ');
