import { isAmong } from './workspace-view.ts';

interface PlacedName {
  readonly name: string;
  /** An earlier install that was cut short made it already. */
  readonly isThere: boolean;
}

interface Names {
  readonly taken: readonly string[];
  /** What this install has given out already. */
  readonly given: readonly string[];
  /** What an earlier install of the same template had begun. */
  readonly resumed: readonly string[];
  /** Whether a page stands in the way that is nothing of the kind. */
  readonly isOccupied?: (name: string) => Promise<boolean>;
}

/** The name under which an agent or a task comes in: its own, one with a number, or the one that it was given before. */
export async function placedName(wanted: string, { taken, given, resumed, isOccupied }: Names): Promise<PlacedName> {
  const others = [...given, ...taken.filter((name) => !isAmong(name, resumed))];
  for (let number = 1; ; number += 1) {
    const name = number === 1 ? wanted : `${wanted} ${number}`;
    if (isAmong(name, others)) continue;
    // oxlint-disable-next-line no-await-in-loop -- the next name is looked at only when this one is not free
    const isThere = isAmong(name, taken) || ((await isOccupied?.(name)) ?? false);
    if (!isThere || isAmong(name, resumed)) return { name, isThere };
  }
}
