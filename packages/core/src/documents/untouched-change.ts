import { DIFF_EQUAL, DIFF_INSERT } from 'diff-match-patch-es';
import { diffText } from './text-diff.ts';

/** A part of a text that gives way. Where something is only put in, it is empty. */
interface Part {
  readonly from: number;
  readonly to: number;
}

/**
 * Whether a change can be taken back out of a text that has moved on from it: others have left alone what it brought, and
 * have not put back what it took away.
 */
export function isUntouched({ before, after }: { before: string; after: string }, standing: string): boolean {
  const since = partsReplaced(after, standing);
  const sinceBefore = partsReplaced(before, standing);
  return (
    !partsReplaced(after, before).some((brought) => since.some((part) => overlaps(brought, part))) &&
    !partsReplaced(before, after).some((taken) => mostlyStands(taken, sinceBefore))
  );
}

const overlaps = (a: Part, b: Part): boolean => a.from < b.to && b.from < a.to;

/** Of two texts that have nothing to do with each other, some letters are always the same. */
function mostlyStands({ from, to }: Part, replaced: readonly Part[]): boolean {
  const gone = replaced.reduce((sum, part) => sum + Math.max(0, Math.min(to, part.to) - Math.max(from, part.from)), 0);
  return gone * 2 < to - from;
}

function partsReplaced(text: string, changed: string): Part[] {
  let at = 0;
  return diffText(text, changed).flatMap(([kind, run]) => {
    const from = at;
    if (kind !== DIFF_INSERT) at += run.length;
    return kind === DIFF_EQUAL ? [] : [{ from, to: at }];
  });
}
