/** How a text file's bytes stand for its letters. */
export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'windows-1252';

/** Without a mark, what is not UTF-8 is in the usual Western encoding. The start of a file may end within a letter. */
export function encodingOf(bytes: Uint8Array, isStart = false): TextEncoding {
  const isPaired = bytes.length % 2 === 0;
  if (isPaired && bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (isPaired && bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isStart });
    return 'utf-8';
  } catch {
    return 'windows-1252';
  }
}

/** A file's text for reading, where its byte-order mark has done its work. */
export const readableText = (bytes: Uint8Array, isStart = false): string =>
  new TextDecoder(encodingOf(bytes, isStart)).decode(bytes, { stream: isStart });
