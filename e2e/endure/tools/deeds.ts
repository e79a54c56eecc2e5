import { Chance } from '../pages/chance.ts';

/** What may happen, and how often beside the others. */
const DEEDS = {
  'ask shed': 6,
  'ask plugin': 6,
  'task shed': 3,
  'task plugin': 3,
  stop: 1,
  look: 2,
  book: 3,
  'server waits': 2,
  'server cuts': 1,
  'server babbles': 1,
  'server forgets': 1,
  'server falls': 2,
  'server good': 4,
  'plugin off': 2,
  'plugin on': 4,
  'plugin changes': 2,
  'plugin removed': 1,
  'plugin away': 1,
  'pass 50': 3,
  'pass 500': 3,
  'pass 2000': 1,
  kill: 2,
  quit: 1,
  start: 5,
};
export type Deed = keyof typeof DEEDS;

export function deedsOf(seed: number): Deed[] {
  const chance = new Chance(seed);
  const all = Object.entries(DEEDS).flatMap(([deed, often]) => Array<Deed>(often).fill(deed as Deed));
  return Array.from({ length: 5 + chance.under(20) }, () => chance.one(all));
}

export const tellDeeds = (deeds: readonly Deed[]): string => deeds.join('; ');
export const toldDeeds = (text: string): Deed[] => text.split('; ') as Deed[];
