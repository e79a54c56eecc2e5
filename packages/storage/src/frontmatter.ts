import { readSimpleYaml } from './frontmatter-simple.ts';
import { parseYaml, stringifyYaml, type Frontmatter } from './frontmatter-yaml.ts';

export interface PageText {
  /** Empty when the page has no frontmatter. */
  data: Frontmatter;
  /** The text below the frontmatter; the whole text when there is none. */
  content: string;
  /** The frontmatter as written, from the line break after the opening fence. */
  matter: string;
}

/** Splits a page into its frontmatter and its body. Fails when the frontmatter is not valid YAML. */
export function readFrontmatter(text: string): PageText {
  const { matter, content } = splitPage(text);
  const data = readBlock(matter);
  return { data: isMapping(data) ? data : {}, content, matter };
}

export function writePage(data: Frontmatter, body: string): string {
  return `---\n${stringifyYaml(data)}---\n${body.startsWith('\n') ? '' : '\n'}${body}`;
}

const OPENING = /^\uFEFF?---(?=\r?\n)/;
const FENCE = '\n---';

/** A first fence that is never closed is a rule across the page, and no frontmatter. */
export function splitPage(text: string): { matter: string; content: string } {
  const start = OPENING.exec(text)?.[0].length;
  const end = start === undefined ? -1 : text.indexOf(FENCE, start);
  if (end < 0) return { matter: '', content: text };
  // What else stands on the closing fence's line belongs to the body, so that no edit loses it.
  const content = text.slice(end + FENCE.length).replace(/^[ \t]*(?:\r?\n|$)/, '');
  return { matter: text.slice(start, end), content };
}

/** What a block holds: usually a mapping, but it may be any YAML value. */
export function readBlock(matter: string): unknown {
  const yaml = `${matter}\n`;
  const simple = readSimpleYaml(yaml);
  if (simple) return simple;
  const blank = yaml.split('\n').every((line) => /^\s*(?:#|$)/.test(line));
  return blank ? {} : parseYaml(yaml);
}

export const isMapping = (value: unknown): value is Frontmatter =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date);
