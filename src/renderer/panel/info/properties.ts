// How the frontmatter of a page is shown and edited, one row for each of its keys.
import { parseWikiLinkValue } from '../../app/markdown/wiki-links.ts';

export type Frontmatter = Readonly<Record<string, unknown>>;

export interface ListItem {
  text: string;
  /** The page that a wiki link leads to. */
  page: string | null;
}

type PropertyRow =
  | { key: string; kind: 'list'; items: ListItem[] }
  | { key: string; kind: 'text' | 'other'; display: string };

const isPlain = (value: unknown): value is string | number | boolean =>
  ['string', 'number', 'boolean'].includes(typeof value);
const asJson = (value: unknown): string => JSON.stringify(value) ?? '';

/** These have places of their own in the panel. */
export const isReserved = (key: string, hasNotes: boolean): boolean =>
  key === 'tags' || key === 'icon' || (hasNotes && key === 'agentNotes');

export const propertyRows = (frontmatter: Frontmatter, hasNotes: boolean): PropertyRow[] =>
  Object.entries(frontmatter)
    .filter(([key]) => !isReserved(key, hasNotes))
    .map(([key, value]) => rowOf(key, value));

function rowOf(key: string, value: unknown): PropertyRow {
  if (Array.isArray(value)) return { key, kind: 'list', items: value.map(itemOf) };
  return isPlain(value)
    ? { key, kind: 'text', display: String(value) }
    : { key, kind: 'other', display: asJson(value) };
}

function itemOf(element: unknown): ListItem {
  const text = typeof element === 'string' ? element : asJson(element);
  const link = parseWikiLinkValue(text);
  return link ? { text: link.label, page: link.target } : { text, page: null };
}

/** The typed text as the kind of value that was there, where it reads as one. */
export function coerce(stored: unknown, typed: string): string | number | boolean {
  if (typeof stored === 'number' && typed.trim() && !Number.isNaN(Number(typed))) return Number(typed);
  if (typeof stored === 'boolean' && (typed === 'true' || typed === 'false')) return typed === 'true';
  return typed;
}
