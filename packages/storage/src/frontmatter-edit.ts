import type { Document, Pair } from 'yaml';
import { isMapping, readBlock, splitPage, writePage } from './frontmatter.ts';
import { dateText, isPlainDate, timestampOf, yamlEntry, type Frontmatter } from './frontmatter-yaml.ts';
import { yamlLibrary } from './yaml-library.ts';

export const NOT_YAML = 'frontmatter is not valid YAML; fix it in the editor first';

const BYTE_ORDER_MARK = '\uFEFF';

/** New values by key; a null or absent value removes the entry. */
type FrontmatterPatch = Readonly<Record<string, unknown>>;

/** Changes single entries. All others keep the form in which they were written, and so does the body. */
export function updatePageFrontmatter(text: string, patch: FrontmatterPatch): string {
  const mark = text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  return mark + updated(text.slice(mark.length), patch);
}

function updated(text: string, patch: FrontmatterPatch): string {
  const { matter, content } = splitPage(text);
  const data = readOrRefuse(matter);
  const wanted = patched(data, patch);
  if (Object.keys(wanted).length === 0) return matter ? content.replace(/^\r?\n/, '') : text;
  const edited = editInPlace(matter, content, patch, wanted);
  if (edited !== null) return edited;
  const block = writePage(wanted, '');
  const [lineBreak] = /\r?\n/.exec(text) ?? ['\n'];
  return block.replaceAll('\n', lineBreak) + content.replace(/^\r?\n/, '');
}

function readOrRefuse(matter: string): Frontmatter {
  let data: unknown;
  try {
    data = readBlock(matter) ?? {};
  } catch (error) {
    throw new Error(NOT_YAML, { cause: error });
  }
  if (!isMapping(data)) throw new Error(NOT_YAML);
  return data;
}

function patched(data: Frontmatter, patch: FrontmatterPatch): Frontmatter {
  const entries = new Map(Object.entries(data));
  for (const [key, value] of Object.entries(patch)) {
    if (isRemoval(value)) entries.delete(key);
    else entries.set(key, value);
  }
  return Object.fromEntries(entries);
}

const isRemoval = (value: unknown): boolean => value === null || value === undefined;

/** Nothing when the block is written in a way that cannot be changed entry by entry. */
function editInPlace(matter: string, content: string, patch: FrontmatterPatch, wanted: Frontmatter): string | null {
  const lineBreak = matter.startsWith('\r\n') ? '\r\n' : '\n';
  let yaml: string | null = matter.replace(/\r$/, '').replaceAll('\r\n', '\n').replace(/^\n/, '');
  for (const [key, value] of Object.entries(patch)) {
    yaml = editEntry(yaml, key, value);
    if (yaml === null) return null;
  }
  if (!holds(yaml, wanted)) return null;
  return ['---', ...yaml.split('\n'), '---', content].join(lineBreak);
}

/** The edit works on text, so what it made is read back before it is trusted. */
function holds(yaml: string, wanted: Frontmatter): boolean {
  try {
    return JSON.stringify(normalizeYamlValue(readBlock(yaml))) === JSON.stringify(normalizeYamlValue(wanted));
  } catch {
    return false;
  }
}

function editEntry(yaml: string, key: string, value: unknown): string | null {
  const { isMap, isScalar, parseDocument } = yamlLibrary();
  const document = parseDocument(yaml, { logLevel: 'error' });
  if (document.errors.length > 0 || !isMap(document.contents) || sharesNodes(document)) return null;
  const entry = document.contents.items.find((pair) => isScalar(pair.key) && String(pair.key.value) === key);
  if (!entry) return isRemoval(value) ? yaml : `${yaml.replace(/\n$/, '')}\n${yamlEntry(key, value)}`;
  const place = placeOf(entry, yaml);
  if (!place) return null;
  if (isRemoval(value)) {
    const lineEnd = yaml.indexOf('\n', place.end);
    const above = yaml.slice(0, place.start);
    return lineEnd < 0 ? above.replace(/\n$/, '') : above + yaml.slice(lineEnd + 1);
  }
  return yaml.slice(0, place.keyEnd) + writtenLike(entry.value, value) + yaml.slice(place.end);
}

function sharesNodes(document: Document): boolean {
  const { isAlias, visit } = yamlLibrary();
  let found = false;
  visit(document, {
    Node: (_, node) => {
      found ||= isAlias(node) || Boolean(node.anchor);
    },
  });
  return found;
}

function placeOf({ key, value }: Pair, yaml: string): { start: number; keyEnd: number; end: number } | null {
  const { isNode } = yamlLibrary();
  if (!isNode(key) || !isNode(value) || !key.range || !value.range) return null;
  // A block's range takes in the line break that ends it.
  const end = yaml[value.range[1] - 1] === '\n' ? value.range[1] - 1 : value.range[1];
  return { start: key.range[0], keyEnd: key.range[1], end };
}

/** A value with the colon before it, in the style of the value that it replaces. */
function writtenLike(previous: unknown, value: unknown): string {
  const { isCollection, isNode, isScalar, isSeq, Scalar } = yamlLibrary();
  const plain = isScalar(previous) && previous.type === Scalar.PLAIN;
  const redated = plain && isPlainDate(String(previous.source)) && isPlainDate(String(value));
  const entry = yamlEntry('k', redated ? timestampOf(String(value)) : value, (next) => {
    if (isScalar(previous) && !plain && isScalar(next)) next.type = previous.type;
    if (isSeq(previous) && isSeq(next)) next.flow = previous.flow;
    if (isCollection(previous) && isNode(next)) next.commentBefore = previous.commentBefore;
  });
  return entry.slice(1);
}

/** The value with every date as text, in the form in which it belongs in a page. */
export function normalizeYamlValue(value: unknown): unknown {
  if (value instanceof Date) return dateText(value);
  if (Array.isArray(value)) return value.map(normalizeYamlValue);
  if (!isMapping(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, normalizeYamlValue(item)]));
}
