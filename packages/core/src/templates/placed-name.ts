import { isAmong, sameName } from './workspace-view.ts';

export interface PlacedName {
  readonly name: string;
  /** An earlier install that was cut short made it already. */
  readonly isThere: boolean;
}

interface Names {
  /** What the workspace has, and what this install has given out. */
  readonly taken: Iterable<string>;
  /** What an earlier install of the same template had begun. */
  readonly resumed: readonly string[];
  /** Whether a page stands in the way that is nothing of the kind. */
  readonly isOccupied?: (name: string) => Promise<boolean>;
}

/** The name under which an agent or a task comes in: its own, one with a number, or the one that it was given before. */
export async function placedName(wanted: string, { taken, resumed, isOccupied }: Names): Promise<PlacedName> {
  const there = Array.from(taken);
  const others = there.filter((name) => !isAmong(name, resumed));
  for (let number = 1; ; number += 1) {
    const name = number === 1 ? wanted : `${wanted} ${number}`;
    if (others.some((other) => sameName(other, name))) continue;
    // oxlint-disable-next-line no-await-in-loop -- the next name is looked at only when this one is not free
    const isThere = isAmong(name, there) || ((await isOccupied?.(name)) ?? false);
    if (isAmong(name, resumed)) return { name, isThere };
    if (!isThere) return { name, isThere };
  }
}
