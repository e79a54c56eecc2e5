import { fileDisplayName } from '../../ui/format/files.ts';
import type { TreeRow } from '../../parts/files/tree-rows.ts';

const byLetters = new Intl.Collator(undefined, { sensitivity: 'base' });

/** The place that an arrow or a key like it leads to from a row, if it leads anywhere. */
export function rowAfter(key: string, rows: readonly TreeRow[], index: number, page: number): number | null {
  const last = rows.length - 1;
  const within = (place: number): number => Math.max(0, Math.min(last, place));
  switch (key) {
    case 'ArrowDown':
      return within(index + 1);
    case 'ArrowUp':
      return within(index - 1);
    case 'PageDown':
      return within(index + page);
    case 'PageUp':
      return within(index - page);
    case 'Home':
      return 0;
    case 'End':
      return last;
    default:
      return null;
  }
}

/** The row of the folder that a row lies in. */
export function parentRow(rows: readonly TreeRow[], index: number): number {
  const depth = rows[index]?.depth ?? 0;
  return depth === 0 ? -1 : rows.findLastIndex((row, place) => place < index && row.depth < depth);
}

/**
 * The next row that begins with what was typed, round the end of the list. While more is typed the row may stay the
 * same; one letter alone, also typed again, goes on to the next.
 */
export function rowNamed(typed: string, rows: readonly TreeRow[], from: number): number | null {
  const isOneLetter = new Set(typed.toLowerCase()).size === 1;
  const wanted = isOneLetter ? typed.charAt(0) : typed;
  const start = from + (isOneLetter ? 1 : 0);
  for (let step = 0; step < rows.length; step++) {
    const place = (start + step) % rows.length;
    const { name, fileType } = rows[place]!;
    const beginning = fileDisplayName(name, fileType).slice(0, wanted.length);
    if (byLetters.compare(beginning, wanted) === 0) return place;
  }
  return null;
}
