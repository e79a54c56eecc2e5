/** How a text file's bytes stand for its letters. Some programs begin UTF-8 with a byte-order mark, as UTF-16 always does. */
export type TextEncoding = 'utf-8' | 'utf-8 with a mark' | 'utf-16le' | 'utf-16be' | 'windows-1252';

/** Without a mark, what is not UTF-8 is in the usual Western encoding. The start of a file may end within a letter. */
export function encodingOf(bytes: Uint8Array, isStart = false): TextEncoding {
  const isPaired = bytes.length % 2 === 0;
  if (isPaired && bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (isPaired && bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isStart });
    return bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf ? 'utf-8 with a mark' : 'utf-8';
  } catch {
    return 'windows-1252';
  }
}

/**
 * A file's text. A byte-order mark belongs to the encoding: in the text it would hide a first heading or property. The
 * start of a file may end within a letter.
 */
export function readableText(bytes: Uint8Array, isStart = false, encoding = encodingOf(bytes, isStart)): string {
  const decoder = new TextDecoder(encoding === 'utf-8 with a mark' ? 'utf-8' : encoding);
  return decoder.decode(bytes, { stream: isStart });
}
