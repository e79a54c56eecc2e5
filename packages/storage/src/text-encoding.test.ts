/*
 * Checks that text survives the way from bytes to string and back, with the encoding detected from
 * the bytes themselves.
 */
import { encodingOf } from '@corvelane/protocol/util/file-text';
import { expect, test } from 'vitest';
import { decodeText, encodeText } from './text-encoding.ts';

const everyByte = Uint8Array.from({ length: 256 }, (_, byte) => byte);

// Three bytes cannot be UTF-16 despite the mark FF FE, so the last case reads them as Western
// letters.
test.each([
  ['UTF-8', Buffer.from('é €😀'), 'é €😀'],
  ['UTF-8 with a mark', Buffer.from('\uFEFFé'), 'é'],
  ['UTF-16', Buffer.from('\uFEFFé😀', 'utf16le'), 'é😀'],
  ['UTF-16 of the other order', Buffer.from('\uFEFFé😀', 'utf16le').swap16(), 'é😀'],
  ['Western', Buffer.from([0x63, 0x61, 0x66, 0xe9, 0x20, 0x80]), 'café €'],
  ['bytes of whatever encoding', everyByte, decodeText(everyByte)],
  ['half a character', Buffer.from([0xff, 0xfe, 0x41]), 'ÿþA'],
])('%s is read, and written as it was', (_, bytes, text) => {
  expect(decodeText(bytes)).toBe(text);
  expect(Buffer.from(encodeText(text, encodingOf(bytes))).equals(bytes)).toBe(true);
});

// "Ã©" would become C3 A9, which reads back as "é", so UTF-8 is used instead.
test.each(['café ł', 'Ã©'])('%j, which a Western file cannot hold, makes it UTF-8', (text) => {
  expect(decodeText(encodeText(text, 'windows-1252'))).toBe(text);
});
