import { isUtf8 } from 'node:buffer';

/** The first bytes tell. */
export const BYTES_JUDGED = 64 * 1024;

/** Whether bytes read as text. Older eight-bit texts count: they hold no control characters, which data does. */
export function isText(bytes: Uint8Array): boolean {
  const judged = bytes.subarray(0, BYTES_JUDGED);
  if (judged.includes(0)) return false;
  return isUtf8(judged) || !judged.some(isControl);
}

const TAB = 9;
const CARRIAGE_RETURN = 13;
const ESCAPE = 27;
const SPACE = 32;
const isControl = (byte: number): boolean => byte < SPACE && (byte < TAB || byte > CARRIAGE_RETURN) && byte !== ESCAPE;
