/*
 * Unzips only the main document part, cuts out elements that would mislead, and collects text,
 * tabs and breaks with one pattern instead of an XML parser. Entities are decoded last, piece by
 * piece, so a decoded `<` is never taken for markup.
 */
import { strFromU8, unzipSync } from 'fflate';

const MAX_DOCUMENT_BYTES = 100 * 1024 * 1024;
const DOCUMENT_PART = /^word\/document\d*\.xml$/;
const PIECE = /<w:t(?: [^<>]*)?>([^<]*)<\/w:t>|<w:(tab|br|cr|noBreakHyphen)(?: [^<>]*)?\/>|<\/w:p>/g;
const MARKS: Record<string, string> = { tab: '\t', br: '\n', cr: '\n', noBreakHyphen: '\u2011' };
const ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" };

/** The paragraphs of a word-processor document, without their formatting. */
export function extractDocx(bytes: Uint8Array): string {
  const parts = unzipSync(bytes, {
    filter({ name, originalSize }) {
      if (!DOCUMENT_PART.test(name)) return false;
      // Checked against the size the zip declares, before the part is unpacked.
      if (originalSize > MAX_DOCUMENT_BYTES) throw new Error('This document is too large to read.');
      return true;
    },
  });
  const [document] = Object.values(parts);
  if (!document) throw new Error('This file is not a word-processor document.');
  let all = '';
  for (const [, text, mark] of bodyOf(strFromU8(document)).matchAll(PIECE)) {
    // An empty `<w:t></w:t>` gives an empty string, which must not fall through and count as the
    // end of a paragraph.
    if (text !== undefined) all += decodeEntities(text);
    else all += mark ? MARKS[mark] : '\n\n';
  }
  return all.trimEnd();
}

/** Without tab stops, which look like tabs, and without the second form of text boxes for old programs. */
function bodyOf(xml: string): string {
  return without(without(xml, 'w:tabs'), 'mc:Fallback');
}

function without(xml: string, element: string): string {
  const close = `</${element}>`;
  const [before, ...rest] = xml.split(`<${element}>`);
  return before + rest.map((part) => part.slice(part.indexOf(close) + close.length)).join('');
}

function decodeEntities(text: string): string {
  return text.replace(/&(?:#(x[0-9a-f]+|\d+)|(\w+));/gi, (whole, code?: string, name?: string) => {
    if (name) return ENTITIES[name] ?? whole;
    const point = Number(code!.startsWith('x') ? `0${code}` : code);
    // `&#x1F600;` becomes 0x1F600. Beyond 0x10ffff `fromCodePoint` would throw, so such an entity
    // stays as written.
    return point <= 0x10ffff ? String.fromCodePoint(point) : whole;
  });
}
