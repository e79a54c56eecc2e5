import { record, z } from './schema.ts';

/** What stands between two places of a text gives way to another text. */
export const TextChange = record({ from: z.int(), to: z.int(), insert: z.string() }).readonly();
export type TextChange = z.infer<typeof TextChange>;

const isSecondHalf = (text: string, at: number): boolean => (text.charCodeAt(at) & 0xfc00) === 0xdc00;

/** The one change that turns a text into another, as small as a common start and end allow. It cuts no character in two. */
export function changeBetween(before: string, text: string): TextChange | null {
  if (before === text) return null;
  const shorter = Math.min(before.length, text.length);
  let start = 0;
  while (start < shorter && before.charCodeAt(start) === text.charCodeAt(start)) start++;
  if (start > 0 && isSecondHalf(before, start)) start--;
  let end = 0;
  while (end < shorter - start && before.charCodeAt(before.length - 1 - end) === text.charCodeAt(text.length - 1 - end))
    end++;
  if (isSecondHalf(before, before.length - end)) end--;
  return { from: start, to: before.length - end, insert: text.slice(start, text.length - end) };
}

/** A change as it applies after another one of the same text. Where the two meet, it takes nothing of the other away. */
export function changeAfter(change: TextChange, other: TextChange | null): TextChange {
  if (!other || change.to <= other.from) return change;
  const shift = other.insert.length - (other.to - other.from);
  const moved = (at: number): number => Math.max(at, other.to) + shift;
  return { from: moved(change.from), to: moved(change.to), insert: change.insert };
}

export const changed = (text: string, { from, to, insert }: TextChange): string =>
  text.slice(0, from) + insert + text.slice(to);
