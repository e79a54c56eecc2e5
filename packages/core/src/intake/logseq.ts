// Logseq keeps properties as "name:: value" lines, namespaces in file names, and all assets in one folder.
import { writePage } from '@corvelane/storage';

const PROPERTY = /^\s*(\p{L}[\p{L}\p{N}_-]*)::\s*(.*)$/u;
const BULLET = /^-\s+/;
const BLOCK_ID = /^\s*id::\s*[0-9a-f-]{36}\s*$/i;
const COLLAPSED = /^\s*collapsed::\s*(?:true|false)\s*$/i;
/** Marks of Logseq's own, which mean nothing elsewhere. */
const DROPPED = new Set(['id', 'collapsed']);

interface LogseqPage {
  properties: Record<string, string | string[]>;
  body: string;
}

function parseLogseqPage(text: string): LogseqPage {
  const lines = text.split('\n');
  const properties = new Map<string, string | string[]>();
  let first = 0;
  for (; first < lines.length; first++) {
    const line = lines[first]!;
    if (line.trim() === '') continue;
    const [, name, value] = PROPERTY.exec(line.replace(BULLET, '')) ?? [];
    if (name === undefined) break;
    if (!DROPPED.has(name)) properties.set(name, valueOf(value!.trim()));
  }
  const body = lines.slice(first).filter((line) => !BLOCK_ID.test(line) && !COLLAPSED.test(line));
  return { properties: Object.fromEntries(properties), body: body.join('\n').replace(/^[\r\n]+/, '') };
}

function valueOf(value: string): string | string[] {
  if (!value.includes(',')) return value;
  return value
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean);
}

export function logseqToPage(text: string): string {
  const { properties, body } = parseLogseqPage(text);
  const content = `${body.trimEnd()}\n`;
  return Object.keys(properties).length > 0 ? writePage(properties, content) : content;
}

/**
 * A page's place: namespaces, which Logseq writes into the file's name, become folders. A page may be named by the sign
 * that parts them, which then parts nothing.
 */
export function logseqFileToPath(path: string): string {
  const start = path.lastIndexOf('/') + 1;
  const name = path.slice(start).replace(/\.md$/i, '');
  const steps = name.split(/___|%2f/i).filter((step) => step.trim());
  return `${path.slice(0, start)}${steps.map(decoded).join('/') || name}.md`;
}

/** Signs that some systems refuse in names stand encoded. */
function decoded(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

/** Lets links to the graph's assets start from the page's new place, which is `depth` folders down. */
export function fixLogseqAssetLinks(text: string, depth: number): string {
  return text.replace(/\]\((?:\.\.\/)+assets\//g, `](${'../'.repeat(depth)}assets/`);
}
