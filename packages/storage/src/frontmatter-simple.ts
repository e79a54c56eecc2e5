import { isPlainDate, timestampOf, type Frontmatter } from './frontmatter-yaml.ts';

// Most frontmatter is a handful of plain lines. Reading those here, and leaving everything else to the YAML reader,
// takes a twentieth of its time, which counts when a workspace of many pages is indexed.
const ENTRY = /^([A-Za-z][\w-]*):(?: +(\S.*))?$/;
const ITEM = /^( *)- +(\S.*)$/;
const FLOW_LIST = /^\[((?:[^\s[\]{}"'#:]| )*)\]$/;
const QUOTED = /^(?:"([^"\\]*)"|'([^']*)')$/;
// A letter first, so that no number and no indicator can begin it, and nothing that could end a plain scalar.
const PLAIN = /^\p{L}(?:[^\s:#]| (?=[^ #])|:(?=\S))*$/u;
const RESERVED = /^(?:true|false|null)$/i;
const WHOLE_NUMBER = /^(?:0|-?[1-9]\d{0,14})$/;

/** Reads a block that is written simply; nothing when the YAML reader has to. */
export function readSimpleYaml(text: string): Frontmatter | undefined {
  const data: Frontmatter = {};
  const lines = text.split(/\r?\n/);
  for (let at = 0; at < lines.length; at += 1) {
    if (lines[at] === '') continue;
    const [entry, key = '', written] = ENTRY.exec(lines[at]!) ?? [];
    if (entry === undefined || RESERVED.test(key)) return undefined;
    if (written !== undefined) {
      data[key] = valueOf(written);
    } else {
      const items = itemsFrom(lines, at + 1);
      data[key] = items.length > 0 ? items : null;
      at += items.length;
    }
    if (data[key] === undefined) return undefined;
  }
  return data;
}

function valueOf(text: string): unknown {
  const list = FLOW_LIST.exec(text)?.[1];
  if (list === undefined) return scalarOf(text);
  if (list.trim() === '') return [];
  const items = list.split(',').map((item) => scalarOf(item.trim()));
  return items.includes(undefined) ? undefined : items;
}

function scalarOf(text: string): unknown {
  if (PLAIN.test(text)) return RESERVED.test(text) ? undefined : text;
  if (isPlainDate(text)) return timestampOf(text);
  if (WHOLE_NUMBER.test(text)) return Number(text);
  const quoted = QUOTED.exec(text);
  return quoted ? (quoted[1] ?? quoted[2]) : undefined;
}

/** The items of a block list; an item that is not simple ends it, and the line then reads as no entry. */
function itemsFrom(lines: readonly string[], start: number): unknown[] {
  const items: unknown[] = [];
  const indent = ITEM.exec(lines[start] ?? '')?.[1];
  for (const line of lines.slice(start)) {
    const [, spaces, written = ''] = ITEM.exec(line) ?? [];
    const item = spaces === indent ? scalarOf(written) : undefined;
    if (item === undefined) break;
    items.push(item);
  }
  return items;
}
