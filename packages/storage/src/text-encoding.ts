import { readableText, type TextEncoding } from '@corvelane/protocol/util/file-text';

export const decodeText = (bytes: Uint8Array, encoding?: TextEncoding): string => readableText(bytes, false, encoding);

/**
 * The bytes of a text in the encoding that its file has. Each byte of a Western text stands for one letter and back, so
 * even a text whose encoding was taken for Western by mistake keeps all its bytes. A text that could not be read back from
 * its old encoding, such as one with a letter that is not in there, becomes UTF-8.
 */
export function encodeText(text: string, encoding: TextEncoding): Uint8Array {
  const bytes = encoding === 'utf-8' ? null : encodedAs(encoding, text);
  return bytes && decodeText(bytes) === text ? bytes : Buffer.from(text);
}

function encodedAs(encoding: Exclude<TextEncoding, 'utf-8'>, text: string): Uint8Array | null {
  if (encoding === 'windows-1252') return western(text);
  const marked = `\uFEFF${text}`;
  if (encoding === 'utf-8 with a mark') return Buffer.from(marked);
  const bytes = Buffer.from(marked, 'utf16le');
  return encoding === 'utf-16be' ? bytes.swap16() : bytes;
}

let westernBytes: ReadonlyMap<string, number> | undefined;

function western(text: string): Uint8Array | null {
  const everyByte = Uint8Array.from({ length: 256 }, (_, byte) => byte);
  westernBytes ??= new Map(Array.from(decodeText(everyByte, 'windows-1252'), (letter, byte) => [letter, byte]));
  const bytes = Buffer.allocUnsafe(text.length);
  for (let at = 0; at < text.length; at += 1) {
    const byte = westernBytes.get(text[at]!);
    if (byte === undefined) return null;
    bytes[at] = byte;
  }
  return bytes;
}
