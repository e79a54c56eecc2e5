import type { EditorSuggestion } from '../options.ts';

const MOST = 50;
const LONGEST = 1024;

const isText = (value: unknown): value is string => typeof value === 'string' && value.length <= LONGEST;

/** What a plugin answered, without what cannot be offered. */
export function checkedSuggestions(answer: unknown): readonly EditorSuggestion[] {
  const checked: EditorSuggestion[] = [];
  for (const item of Array.isArray(answer) ? (answer as unknown[]) : []) {
    if (typeof item !== 'object' || item === null || Array.isArray(item)) continue;
    const { label, insert, detail } = item as Partial<Record<keyof EditorSuggestion, unknown>>;
    if (isText(label) && isText(insert)) checked.push({ label, insert, ...(isText(detail) && { detail }) });
    if (checked.length === MOST) break;
  }
  return checked;
}

/** Takes one suggestion of each plugin in turn, so that none fills the list alone. */
export function mergeSuggestions(lists: readonly (readonly EditorSuggestion[])[]): readonly EditorSuggestion[] {
  const longest = Math.max(0, ...lists.map(({ length }) => length));
  const turns = Array.from({ length: longest }, (_, turn) => lists.flatMap((list) => list[turn] ?? []));
  return turns.flat().slice(0, MOST);
}
