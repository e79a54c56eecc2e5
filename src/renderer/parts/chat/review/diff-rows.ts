import { diffLines } from 'diff';

export interface DiffRow {
  kind: 'add' | 'remove' | 'context';
  text: string;
}

/** Two texts that share hardly a line could take minutes to compare. */
const PATIENCE_MS = 500;

/** Every line of both texts, once where they are the same. */
export function diffRows(before: string, after: string): DiffRow[] {
  const runs = diffLines(before, after, { timeout: PATIENCE_MS });
  if (!runs) return [...rowsOf('remove', before), ...rowsOf('add', after)];
  return runs.flatMap(({ added, removed, value }) => rowsOf(added ? 'add' : removed ? 'remove' : 'context', value));
}

const rowsOf = (kind: DiffRow['kind'], text: string): DiffRow[] =>
  text
    .replace(/\n$/, '')
    .split('\n')
    .map((line) => ({ kind, text: line }));
