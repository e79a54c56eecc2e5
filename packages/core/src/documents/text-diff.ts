import { DIFF_DELETE, DIFF_EQUAL, DIFF_INSERT, diffMain, type Diff } from 'diff-match-patch-es';
import type * as Y from 'yjs';

export type { Diff };

/** After this long the diff answers with what it has: coarser, but right. */
const COMPARISON_LIMIT_SECONDS = 1;
/** The faster pass over whole lines can number only so many of them. */
const LINES_THE_LIBRARY_NUMBERS = 40_000;

/**
 * The runs that turn one text into another. None ends within a character that takes two code units, nor within a word
 * that gives way to another: where two people change the same place, the words of both stay whole.
 */
export function diffText(before: string, after: string): Diff[] {
  const options = { diffTimeout: COMPARISON_LIMIT_SECONDS };
  const runs = diffMain(before, after, options, !hasMoreLines(before, LINES_THE_LIBRARY_NUMBERS));
  return wholeWords(wholeCharacters(runs));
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

/** Of the scripts that part their words by spaces. */
const LETTER = String.raw`[[\p{L}\p{M}\p{N}_]--[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}]]`;
const STARTS_IN_WORD = new RegExp(`^${LETTER}+`, 'v');
/** The rest of a word, with the space that keeps it from a word that others put in its place. */
const REST_OF_WORD = new RegExp(`^${LETTER}* ?`, 'v');
const ENDS_IN_WORD = new RegExp(`${LETTER}+$`, 'v');
/** What goes on for longer is no word, and may be as long as the text. */
const LONGEST_WORD = 60;
const ONLY_BETWEEN_WORDS = /^[^\p{L}\p{N}\n]{0,3}$/u;

/** Text that stays, and what changes behind it. */
interface Part {
  same: string;
  gone: string;
  come: string;
}
const replaces = ({ gone, come }: Part): boolean => gone !== '' && come !== '';

/** Replaces whole words, and neighbours together. Letters that are only added or taken away leave their word as it is. */
function wholeWords(diffs: readonly Diff[]): Diff[] {
  const parts: Part[] = [{ same: '', gone: '', come: '' }];
  for (const [kind, run] of diffs) {
    const last = parts.at(-1)!;
    if (kind === DIFF_EQUAL) parts.push({ same: run, gone: '', come: '' });
    else if (kind === DIFF_DELETE) last.gone += run;
    else last.come += run;
  }
  const whole: Part[] = [];
  for (const [at, part] of parts.entries()) {
    if (replaces(part)) takeWordsIn(part, parts[at + 1]);
    const before = whole.at(-1);
    if (before && replaces(before) && replaces(part) && ONLY_BETWEEN_WORDS.test(part.same)) {
      before.gone += part.same + part.gone;
      before.come += part.same + part.come;
    } else {
      whole.push(part);
    }
  }
  const runs = whole.flatMap(({ same, gone, come }): Diff[] => [
    [DIFF_EQUAL, same],
    [DIFF_DELETE, gone],
    [DIFF_INSERT, come],
  ]);
  return runs.filter(([, run]) => run !== '');
}

function takeWordsIn(part: Part, next: Part | undefined): void {
  const { same, gone, come } = part;
  const cutsStart = STARTS_IN_WORD.test(gone) || STARTS_IN_WORD.test(come);
  const begun = (cutsStart && ENDS_IN_WORD.exec(same.slice(-LONGEST_WORD))?.[0]) || '';
  const cutsEnd = next && (ENDS_IN_WORD.test(gone.slice(-1)) || ENDS_IN_WORD.test(come.slice(-1)));
  const ended = (cutsEnd && REST_OF_WORD.exec(next.same.slice(0, LONGEST_WORD))?.[0]) || '';
  part.same = same.slice(0, same.length - begun.length);
  part.gone = begun + gone + ended;
  part.come = begun + come + ended;
  if (next) next.same = next.same.slice(ended.length);
}
