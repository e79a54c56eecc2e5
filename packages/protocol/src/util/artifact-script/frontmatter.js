// Frontmatter fields, found and set in place. A block that the workspace could not read counts as none.
import { oneLine, setLine, splitLines } from './page-lines.js';

const QUOTED_KEY = /^(?:"[^"]*"|'[^']*')[ \t]*:(?:[ \t]|$)/;
const PLAIN_KEY = /^(?:[^\s#\-[\]{}"']|-(?=\S)).*?:(?:[ \t]|$)/s;
const QUOTED_VALUE = /^(?:"(?:[^"\\]|\\.)*"|'(?:[^']|'')*'(?!'))/s;

/** The index of the block's closing line, or the number of lines when it never closes; null without a block. */
export function frontmatterEnd(lines) {
  if (!/^\uFEFF?---(?!-)/.test(lines[0].text)) return null;
  const closing = lines.findIndex(({ text }, index) => index > 0 && text.startsWith('---'));
  const end = closing < 0 ? lines.length : closing;
  let hasKey = false;
  for (const { text } of lines.slice(1, end)) {
    if (/^\s*(?:#|$)/.test(text)) continue;
    const key = QUOTED_KEY.exec(text) ?? PLAIN_KEY.exec(text);
    if (text.startsWith('\t') || (key && !isReadable(text.slice(key[0].length)))) return null;
    if (!key && !(hasKey && /^(?:[ \t]|-(?:[ \t]|$))/.test(text))) return null;
    hasKey = true;
  }
  return end;
}

function isReadable(rest) {
  const value = rest.replace(/^[ \t]+/, '');
  const quoted = QUOTED_VALUE.exec(value);
  if (quoted) return /^[ \t]*(?:$|[ \t]#)/.test(value.slice(quoted[0].length));
  if (/^(?:[@`]|[-?:](?:[ \t]|$))/.test(value)) return false;
  if (/^(?:$|["'[{|>&*!#%])/.test(value)) return true;
  return !/:(?:[ \t]|$)/.test(value.split(/[ \t]#/, 1)[0]);
}

/** The last line of the key, which is the one that a reader takes when a merge left several. */
function findField(lines, key) {
  const end = frontmatterEnd(lines) ?? 0;
  for (let index = end - 1; index > 0; index--) {
    const { text } = lines[index];
    for (const name of [`${key}`, `"${key}"`, `'${key}'`]) {
      const field = text.startsWith(name) && /^([ \t]*:)([ \t]*)(.*)$/s.exec(text.slice(name.length));
      if (field) return { index, name: name + field[1], gap: field[2] || ' ', value: field[3], next: index + 1 < end };
    }
  }
  return null;
}

export const fieldLine = (markdown, key) => findField(splitLines(markdown), key)?.index ?? null;

export function setField(markdown, key, value) {
  if (typeof value !== 'string' && typeof value !== 'boolean' && !Number.isFinite(value)) {
    throw new Error('A value must be text, a finite number, true or false.');
  }
  oneLine(value);
  const lines = splitLines(markdown);
  const field = findField(lines, key);
  if (!field) return null;
  const old = oldValue(field.value);
  const below = field.next ? lines[field.index + 1].text : '';
  if (!old || /^[ \t]/.test(below) || (old.isEmpty && /^-(?:[ \t]|$)/.test(below))) return null;
  return setLine(markdown, field.index, field.name + newValue(value, old, field.gap));
}

function newValue(value, old, gap) {
  if (value !== '') return gap + encoded(value, old) + (old.isEmpty && old.after ? ' ' : '') + old.after;
  const comment = old.after.trim();
  return comment && gap + comment;
}

/** How the old value is written and what follows it on its line; null for a value that cannot be replaced in place. */
function oldValue(value) {
  if (/^\s*$/.test(value)) return { isEmpty: true, quote: '', text: '', after: '' };
  if (value.startsWith('#')) return { isEmpty: true, quote: '', text: '', after: value };
  const quoted = QUOTED_VALUE.exec(value);
  if (!quoted && /^[&!"']/.test(value)) return null;
  const length = quoted ? quoted[0].length : value.search(/\s+#|\s*$/);
  return { isEmpty: false, quote: quoted ? value[0] : '', text: value.slice(0, length), after: value.slice(length) };
}

function encoded(value, old) {
  if (typeof value !== 'string') return String(value);
  // oxlint-disable-next-line no-control-regex
  if (/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f-\u009f]/.test(value)) return doubleQuoted(value);
  if (old.quote === "'") return `'${value.replaceAll("'", "''")}'`;
  if (old.quote === '"') return doubleQuoted(value);
  const kind = kindOfScalar(value);
  const keepsKind = kind === 'text' || kind === (old.isEmpty ? 'date' : kindOfScalar(old.text));
  return keepsKind && isSafePlain(value) ? value : doubleQuoted(value);
}

/** JSON's own escapes leave out the control characters above ASCII, with which no reader would take the page. */
const doubleQuoted = (text) =>
  JSON.stringify(text).replace(/[\u007f-\u009f]/g, (character) => `\\u00${character.charCodeAt(0).toString(16)}`);

const NUMBER =
  /^(?:[-+]?(?:\d[\d_]*(?:\.[\d_]*)?|\.\d[\d_]*)(?:[eE][-+]?\d+)?|0x[\da-fA-F_]+|0o[0-7_]+|[-+]?\.(?:inf|Inf|INF)|\.(?:nan|NaN|NAN))$/;
const DATE = /^\d{4}-\d\d?-\d\d?(?:[Tt ]+\d\d?:\d\d(?::\d\d(?:\.\d*)?)?\s*(?:Z|[-+]\d\d?(?::?\d\d)?)?)?$/;

function kindOfScalar(text) {
  if (/^(?:true|false|yes|no|on|off)$/i.test(text)) return 'boolean';
  if (/^(?:null|~)?$/i.test(text)) return 'null';
  if (NUMBER.test(text)) return 'number';
  return DATE.test(text) ? 'date' : 'text';
}

const isSafePlain = (text) => text !== '' && !/\s$|^[\s@`,[\]{}#&*!|>'"%]|^[-?:](?:\s|$)|:(?:\s|$)|\s#/.test(text);

/** A text as it can stand behind a key of a new page. */
export function yamlText(value) {
  const text = String(value);
  const isPlain =
    /^[\p{L}\p{N}][\p{L}\p{N} .,'()&-]*$/u.test(text) &&
    !/\s$|^[\d.+-]|^(?:true|false|yes|no|on|off|null)$/i.test(text);
  return isPlain ? text : doubleQuoted(text);
}
