// Names that are valid on every system a workspace may be synced to.
import { CANVAS_EXTENSION, isCanvasPath, isPagePath, MD_EXTENSION } from '../model/paths/paths.ts';

/** The most bytes a name may take in UTF-8, extension included. */
export const MAX_NAME_BYTES = 255;
export const WINDOWS_RESERVED = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])$/i;

// Splitting at the removed characters and trimming the pieces keeps the cleaning linear in the name's length,
// which one expression with white space on both sides of a run would not be.
// oxlint-disable-next-line no-control-regex
const REMOVED = /(?:[\u0000-\u001f\u007f/\\<>:"|?*]|\[\[|\]\])+/;

/** The name in a form that every system accepts; fails when nothing is left of it. */
export function safeFileName(name: string): string {
  const cleaned = trimStart(joinPieces(name.split(REMOVED)));
  let extension = fileExtension(cleaned);
  if (extension.length >= MAX_NAME_BYTES) extension = '';
  const stem = trimEnd(cleaned.slice(0, cleaned.length - extension.length));
  if (!stem) throw new Error(`name is empty once made safe: ${JSON.stringify(name)}`);
  return avoidReservedName(truncateBytes(stem, MAX_NAME_BYTES - extension.length)) + extension;
}

function joinPieces(pieces: string[]): string {
  const last = pieces.length - 1;
  return pieces
    .map((piece, index) => (index > 0 ? piece.trimStart() : piece))
    .map((piece, index) => (index < last ? piece.trimEnd() : piece))
    .filter((piece, index) => piece !== '' || index === 0 || index === last)
    .join(' ');
}

export function isSafeFileName(name: string): boolean {
  try {
    return safeFileName(name) === name;
  } catch {
    return false;
  }
}

export const avoidReservedName = (stem: string): string => (WINDOWS_RESERVED.test(stem) ? `${stem}_` : stem);

/** The last "." with the letters or digits that end the name, or nothing. */
export function fileExtension(name: string): string {
  const dot = name.lastIndexOf('.');
  const extension = dot < 0 ? '' : name.slice(dot);
  return /^\.[a-z0-9]+$/i.test(extension) ? extension : '';
}

/** Cuts between characters, and leaves no dot or white space at a cut. */
export function truncateBytes(text: string, mostBytes: number): string {
  let bytes = 0;
  let end = 0;
  for (const character of text) {
    bytes += utf8Length(character);
    if (bytes > mostBytes) return trimEnd(text.slice(0, end));
    end += character.length;
  }
  return text;
}

function utf8Length(character: string): number {
  const code = character.codePointAt(0)!;
  if (code < 0x80) return 1;
  if (code < 0x800) return 2;
  return code < 0x10000 ? 3 : 4;
}

const isDotOrSpace = (character: string): boolean => character === '.' || character.trim() === '';

function trimStart(text: string): string {
  let start = 0;
  while (start < text.length && isDotOrSpace(text[start]!)) start++;
  return text.slice(start);
}

function trimEnd(text: string): string {
  let end = text.length;
  while (end > 0 && isDotOrSpace(text[end - 1]!)) end--;
  return text.slice(0, end);
}

/** The base, or the base with the first free number from 2; letter case does not tell names apart. */
export function uniqueFileName(base: string, takenNames: Iterable<string>): string {
  const taken = new Set(Array.from(takenNames, (name) => name.toLowerCase()));
  let name = base;
  for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${base} ${number}`;
  return name;
}

/** A document's file name without its extension; any other file's name as it is. */
export function documentBasename(path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1);
  return isCanvasPath(name) ? name.slice(0, -CANVAS_EXTENSION.length) : withoutPageExtension(name);
}

/** A page's title. */
export const pageBasename = documentBasename;

export const withoutPageExtension = (name: string): string =>
  isPagePath(name) ? name.slice(0, -MD_EXTENSION.length) : name;
