import type { CreateNodeOptions, DocumentOptions, ScalarTag, SchemaOptions, ToStringOptions } from 'yaml';
import { yamlLibrary } from './yaml-library.ts';

/** Values of JSON kinds, and dates. */
export type Frontmatter = Record<string, unknown>;

const DATE = /^\d{4}-\d\d-\d\d$/;
const TIMESTAMP =
  /^(\d{4})-(\d\d?)-(\d\d?)(?:(?:[Tt]|[ \t]+)(\d\d?):(\d\d):(\d\d)(\.\d*)?(?:[ \t]*(Z|([-+])(\d\d?)(?::(\d\d))?))?)?$/;

/** The moment that an unquoted scalar names, or nothing when it is no date or one that no calendar has. */
export function timestampOf(text: string): Date | null {
  const found = TIMESTAMP.exec(text);
  if (!found) return null;
  const [, year, month = '', day = '', hour = '0', minute = '0', second = '0', fraction = '', , sign, ahead, more] =
    found;
  const padded = [hour, minute, second].map((part) => part.padStart(2, '0')).join(':');
  const date = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  const moment = new Date(`${date}T${padded}${fraction.length > 1 ? fraction.slice(0, 4) : ''}Z`);
  // The 31st of February counts on into March.
  if (Number.isNaN(moment.getTime()) || !moment.toISOString().startsWith(date)) return null;
  const offset = Number(ahead ?? 0) * 60 + Number(more ?? 0);
  return new Date(moment.getTime() - (sign === '-' ? -offset : offset) * 60_000);
}

export const isPlainDate = (text: string): boolean => DATE.test(text) && timestampOf(text) !== null;

/** A date in the form in which people write it: without a time when it has none. */
export const dateText = (date: Date): string => date.toISOString().replace(/T00:00:00\.000Z$/, '');

const timestamp: ScalarTag = {
  tag: 'tag:yaml.org,2002:timestamp',
  default: true,
  identify: (value) => value instanceof Date,
  test: TIMESTAMP,
  resolve: (text) => timestampOf(text) ?? text,
  stringify: ({ value }) => dateText(value as Date),
};

const FORMAT: DocumentOptions & SchemaOptions & CreateNodeOptions = {
  customTags: [timestamp],
  logLevel: 'error',
  aliasDuplicateObjects: false,
};
const WRITING: ToStringOptions = { lineWidth: 0, flowCollectionPadding: false };

/** Of a key written twice the last value counts. */
export const parseYaml = (text: string): unknown => yamlLibrary().parse(text, { ...FORMAT, uniqueKeys: false });

export const stringifyYaml = (data: Frontmatter): string => yamlLibrary().stringify(data, { ...FORMAT, ...WRITING });

/** One entry of a mapping. `restyle` may change how its value is written. */
export function yamlEntry(key: string, value: unknown, restyle?: (value: unknown) => void): string {
  const { Document } = yamlLibrary();
  const document = new Document({ [key]: value }, FORMAT);
  restyle?.(document.get(key, true));
  return document.toString(WRITING).replace(/\n$/, '');
}
