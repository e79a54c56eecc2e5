import { DIFF_DELETE, DIFF_EQUAL, DIFF_INSERT, diffMain, type Diff } from 'diff-match-patch-es';
import type * as Y from 'yjs';

export type { Diff };

/** After this long the diff answers with what it has: coarser, but right. */
const COMPARISON_LIMIT_SECONDS = 1;
/** The faster pass over whole lines can number only so many of them. */
const LINES_THE_LIBRARY_NUMBERS = 40_000;

/** The runs that turn one text into another. No run ends within a character that takes two code units. */
export function diffText(before: string, after: string): Diff[] {
  return wholeCharacters(
    diffMain(
      before,
      after,
      { diffTimeout: COMPARISON_LIMIT_SECONDS },
      !hasMoreLines(before, LINES_THE_LIBRARY_NUMBERS),
    ),
  );
}

/** Turns a shared text into the given one by character edits, so that changes made elsewhere in it survive. */
export function applyTextDiff(shared: Y.Text, text: string): boolean {
  const before = shared.toString();
  if (before === text) return false;
  applyRuns(shared, diffText(before, text));
  return true;
}

export function applyRuns(shared: Y.Text, runs: readonly Diff[]): void {
  let position = 0;
  for (const [kind, run] of runs) {
    if (kind === DIFF_DELETE) shared.delete(position, run.length);
    else {
      if (kind === DIFF_INSERT) shared.insert(position, run);
      position += run.length;
    }
  }
}

function hasMoreLines(text: string, most: number): boolean {
  let count = 0;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) {
    count += 1;
    if (count > most) return true;
  }
  return false;
}

const isHigh = (unit: number): boolean => unit >= 0xd800 && unit < 0xdc00;
const isLow = (unit: number): boolean => unit >= 0xdc00 && unit < 0xe000;

/**
 * The diff may cut a surrogate pair in two, of which the shared text would store the halves as replacement characters.
 * Halves that stand in an unchanged run are taken into the change beside them.
 */
function wholeCharacters(diffs: readonly Diff[]): Diff[] {
  const whole: Diff[] = [];
  let same = '';
  let gone = '';
  let come = '';
  const flush = (): void => {
    if (same) whole.push([DIFF_EQUAL, same]);
    if (gone) whole.push([DIFF_DELETE, gone]);
    if (come) whole.push([DIFF_INSERT, come]);
    same = gone = come = '';
  };
  for (const [kind, run] of diffs) {
    if (kind === DIFF_EQUAL) {
      let text = run;
      if ((gone || come) && isLow(text.charCodeAt(0))) {
        gone += text.charAt(0);
        come += text.charAt(0);
        text = text.slice(1);
      }
      if (!text) continue;
      if (gone || come) flush();
      same += text;
    } else {
      if (!gone && !come && isHigh(same.charCodeAt(same.length - 1))) {
        gone = come = same.slice(-1);
        same = same.slice(0, -1);
      }
      if (kind === DIFF_DELETE) gone += run;
      else come += run;
    }
  }
  flush();
  return whole;
}
