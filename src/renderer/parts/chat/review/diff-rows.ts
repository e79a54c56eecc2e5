import { diffLines } from 'diff';

export interface DiffRow {
  kind: 'add' | 'remove' | 'context';
  text: string;
}

/** Two texts that share hardly a line could take minutes to compare. */
const PATIENCE_MS = 500;

/** Every line of both texts, once where they are the same. */
export function diffRows(before: string, after: string): DiffRow[] {
  // What is written on at the end of a text leaves its last line as it was.
  const ignoreNewlineAtEof = withoutEnd(before) !== withoutEnd(after);
  const runs = diffLines(before, after, { timeout: PATIENCE_MS, ignoreNewlineAtEof });
  if (!runs) return [...rowsOf('remove', before), ...rowsOf('add', after)];
  return runs.flatMap(({ added, removed, value }) => rowsOf(added ? 'add' : removed ? 'remove' : 'context', value));
}

const withoutEnd = (text: string): string => text.replace(/\n$/, '');

const rowsOf = (kind: DiffRow['kind'], text: string): DiffRow[] =>
  withoutEnd(text)
    .split('\n')
    .map((line) => ({ kind, text: line }));
