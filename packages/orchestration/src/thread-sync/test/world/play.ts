/*
 * Makes traces from seeds, turns them into text and back, and plays them in a world of devices
 * around one cloud. A trace is a list of steps, and whatever befalls a step is part of it, so the
 * text that tell writes can be given to readTrace to play the same again. Playing ends with a
 * judgement, whose faults are plain strings; an empty list means that everything held.
 */
import { Chance } from '@corvelane/core/replica/test/world/steps';
import { NAMES, type Name, type Step, World } from './world.ts';

/** Which deeds come how often, by what a trace is to try out. */
export const KINDS = {
  talk: 'say,say,end,end,round,round,open,offline,online',
  asking: 'say,end,end asking,end asking,answer,answer,end,round,round,open,online,offline',
  hand: 'say,end,hand off,tick,round,round,open,end',
  cloud: 'ask cloud,ask cloud,cloud ends,cloud ends,stream dies,round,open,say,end',
  life: 'say,attach,end,delete,round,round,open,restart,offline,online',
  leave: 'say,attach,end,round,open,disconnect,connect,connect,delete',
  all: 'say,say,attach,end,end,end asking,answer,hand off,tick,ask cloud,cloud ends,stream dies,delete,round,round,round,open,restart,offline,online,online,disconnect,connect,connect',
} as const;
export type Kind = keyof typeof KINDS;

/**
 * These happen in the cloud, so no device is drawn for them and nothing befalls them.
 */
const THERE = ['cloud ends', 'stream dies'];

/**
 * The step in brackets has to come last, because readStep looks for it at the end of the line.
 */
export const tell = ({ on, do: deed, second, cut, lost, kill, during }: Step): string =>
  [
    on,
    deed,
    second && '(second)',
    cut && `(cut ${cut}${lost ? ' lost' : ''})`,
    kill && `(kill ${kill})`,
    during && `[${during.at}: ${tell(during.step)}]`,
  ]
    .filter(Boolean)
    .join(' ');
export const tellAll = (trace: readonly Step[]): string => trace.map(tell).join('; ');

export function readTrace(text: string): Step[] {
  return text
    .split(';')
    .map((line) => line.trim())
    .filter(Boolean)
    .map(readStep);
}

function readStep(line: string): Step {
  // The bracket is split off first, so that a cut or kill within it is not taken for one of the
  // outer step. "A say (cut 2 lost) [3: B end]" gives "A say (cut 2 lost)", 3 and "B end".
  const [, before = line, at, inner] = /^(.*?)(?: \[(\d+): (.*)\])?$/.exec(line) ?? [];
  const [, on, deed = ''] = /^(A|B|C|cloud) ([a-z ]+)/.exec(before) ?? [];
  if (!on) throw new Error(`no step: ${line}`);
  const [, cut, lost] = /\(cut (\d+)( lost)?\)/.exec(before) ?? [];
  const [, kill] = /\(kill (\d+)\)/.exec(before) ?? [];
  return {
    on: on as Step['on'],
    do: deed.trim(),
    ...(before.includes('(second)') && { second: true }),
    ...(cut && { cut: Number(cut), lost: lost !== undefined }),
    ...(kill && { kill: Number(kill) }),
    ...(inner && { during: { at: Number(at), step: readStep(inner) } }),
  };
}

/** The same seed gives the same steps. */
export function generate(seed: number, kind: Kind): { trace: Step[]; names: readonly Name[] } {
  const chance = new Chance(seed);
  // A seed that 3 divides has all devices in any kind: 72 does, while 73 has the first two unless
  // the kind is all.
  const names = kind === 'all' || seed % 3 === 0 ? NAMES : NAMES.slice(0, 2);
  const step = (isInner: boolean): Step => {
    const deed = chance.one(KINDS[kind].split(','));
    const there = THERE.includes(deed);
    const plain: Step = { on: there ? 'cloud' : chance.one(names), do: deed, ...(chance.is(0.2) && { second: true }) };
    if (isInner || there) return plain;
    // One draw decides: below 0.1 the connection is cut, below 0.2 the application is killed,
    // below 0.3 another step comes in between, and otherwise nothing happens.
    const what = chance.next();
    if (what < 0.1) return { ...plain, cut: 1 + chance.under(6), lost: chance.is(0.6) };
    if (what < 0.2) return { ...plain, kill: 1 + chance.under(20) };
    const inner = what < 0.3 ? step(true) : null;
    // A step of the same device cannot come in between its own; the plain one is then played
    // alone. An inner step has none within it, as it is made with isInner.
    return inner && inner.on !== plain.on ? { ...plain, during: { at: 1 + chance.under(5), step: inner } } : plain;
  };
  // Some traces start from a conversation that has come to rest everywhere. No kind draws calm, so
  // it comes only from here or from a written trace.
  const begun = chance.is(0.6) ? 'A say; A end; A calm' : '';
  return { names, trace: [...readTrace(begun), ...Array.from({ length: 4 + chance.under(18) }, () => step(false))] };
}

/** Answers what did not hold at the end. */
export async function play(
  trace: readonly Step[],
  names: readonly Name[],
  watch?: (told: string) => void,
): Promise<string[]> {
  const world = await World.begin(names);
  try {
    for (const step of trace) {
      if (step.do === 'calm') await world.rest();
      else await world.happen(step);
      watch?.(`${tell(step)}\n${await world.describe()}\n`);
    }
    const faults = await world.judge();
    watch?.(`at rest\n${await world.describe()}\n${faults.join('\n')}`);
    return faults;
  } catch (error) {
    // An error becomes a fault like the others, so that a trace that throws can be shortened too.
    return [`failed: ${error instanceof Error ? (error.stack ?? error.message) : String(error)}`];
  } finally {
    await world.end();
  }
}
