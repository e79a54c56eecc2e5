import { Chance } from './chance.ts';

/** What may happen, and how often beside the others. */
const KINDS = {
  type: 16,
  other: 2,
  leave: 1,
  pass: 8,
  open: 4,
  remove: 2,
  blink: 3,
  save: 3,
  replace: 2,
  move: 2,
  swap: 1,
  rename: 2,
  delete: 1,
  restore: 1,
  shift: 1,
  wipe: 0.5,
  carry: 1,
  clear: 0.5,
  full: 0.7,
  protect: 0.7,
  away: 0.7,
  mend: 2,
  told: 1,
  kill: 0.5,
  start: 1,
  reload: 0.5,
};
export type Kind = keyof typeof KINDS | 'form';
const ALWAYS: readonly Kind[] = ['type', 'pass', 'start', 'mend'];

/** How other programs write the pages: long, with the line ends of Windows, after a byte-order mark, or in UTF-16. */
const FORMS = ['plain', 'long', 'windows', 'marked', 'utf-16'] as const;
export type Form = (typeof FORMS)[number];

export interface Step {
  readonly do: Kind;
  readonly form: Form;
  readonly pane: number;
  readonly path: string;
  readonly to: string;
  readonly ms: number;
}

/** Few names find the most: all that happens meets on the same pages. */
export const NAMES = ['a.md', 'b.md', 'F/c.md', 'F/d.md'];

/** Each trace leaves out half of what may happen, so that the rest meets more often. */
export function stepsOf(seed: number): Step[] {
  const chance = new Chance(seed);
  const kinds = (Object.entries(KINDS) as [Kind, number][]).filter(
    ([kind]) => chance.next() < 0.5 || ALWAYS.includes(kind),
  );
  const total = kinds.reduce((sum, [, weight]) => sum + weight, 0);
  const kind = (): Kind => {
    let left = chance.next() * total;
    return kinds.find(([, weight]) => (left -= weight) < 0)?.[0] ?? 'type';
  };
  const steps = Array.from({ length: 6 + chance.under(20) }, () => ({
    do: kind(),
    form: FORMS[0],
    pane: chance.under(2),
    path: chance.one(NAMES),
    to: chance.one(NAMES),
    ms: chance.one([0, 50, 150, 300, 450, 600, 1200]),
  }));
  return chance.next() < 0.5 ? steps : [{ ...steps[0]!, do: 'form', form: chance.one(FORMS) }, ...steps];
}

const TOLD: Readonly<Record<Kind, readonly (keyof Step)[]>> = {
  form: ['form'],
  type: ['pane'],
  other: ['path'],
  leave: [],
  pass: ['ms'],
  open: ['pane', 'path'],
  remove: ['path'],
  blink: ['path', 'ms'],
  save: ['path'],
  replace: ['path'],
  move: ['path', 'to'],
  swap: ['path', 'to'],
  rename: ['path', 'to'],
  delete: ['path'],
  restore: [],
  shift: [],
  wipe: [],
  carry: [],
  clear: [],
  full: [],
  protect: [],
  away: [],
  mend: [],
  told: [],
  kill: ['ms'],
  start: [],
  reload: [],
};

export const tell = (steps: readonly Step[]): string =>
  steps.map((step) => [step.do, ...TOLD[step.do].map((key) => step[key])].join(' ')).join('; ');

/** Reads what `tell` has written. */
export function toldSteps(text: string): Step[] {
  return text.split('; ').map((told) => {
    const [kind, ...values] = told.split(' ');
    const step: Record<string, string | number> = {
      do: kind!,
      form: FORMS[0],
      pane: 0,
      path: NAMES[0]!,
      to: NAMES[1]!,
      ms: 0,
    };
    for (const [at, key] of TOLD[kind as Kind].entries()) {
      const value = values[at]!;
      step[key] = typeof step[key] === 'number' ? Number(value) : value;
    }
    return step as unknown as Step;
  });
}
