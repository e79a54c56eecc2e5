// Only copies of plain data cross the wall between a plugin and its host, and only so much at a time.
import { CvlError, type MarshalErrorCode } from '@corvelane/protocol/model/plugins/plugin-errors';

export type Json = null | boolean | number | string | Json[] | { [key: string]: Json };

export const DEFAULT_CAPS = {
  /** The value itself is the first level. */
  maxDepth: 64,
  maxStringBytes: 1_048_576,
  /** Elements and entries. */
  maxItems: 100_000,
  /** Of all texts together, and once more of all keys together. */
  maxTotalBytes: 8_388_608,
} as const;

/** What is said of a value that may not cross, on either side of the wall. */
export const REFUSALS = {
  depth: ['marshal-depth', `marshaled value exceeds the ${DEFAULT_CAPS.maxDepth}-level depth cap`],
  string: ['marshal-size', `string exceeds the ${DEFAULT_CAPS.maxStringBytes}-byte cap`],
  total: ['marshal-size', `marshaled value exceeds the ${DEFAULT_CAPS.maxTotalBytes}-byte total cap`],
  items: ['marshal-size', `marshaled value exceeds the ${DEFAULT_CAPS.maxItems}-item cap`],
  cycle: ['marshal-cycle', 'cyclic value cannot be marshaled'],
  number: ['marshal-type', 'NaN and Infinity are not JSON-shaped values'],
} as const satisfies Record<string, readonly [MarshalErrorCode, string]>;

export class MarshalError extends CvlError {
  override readonly name = 'MarshalError';

  constructor(code: MarshalErrorCode, message: string) {
    super(message, code);
  }
}

/** Keys that could reach into what every object inherits. */
export const FORBIDDEN_KEYS: readonly string[] = ['__proto__', 'prototype', 'constructor'];
export const FORBIDDEN_KEY_SENTENCE = ' may not cross the marshaling boundary as a key';

/** Fails with a `MarshalError` for a value that may not cross. */
export function checkMarshalled(value: unknown): void {
  const path = new Set<object>();
  let items = 0;
  let textBytes = 0;
  let keyBytes = 0;

  const refused = (rule: keyof typeof REFUSALS): MarshalError => {
    const [code, message] = REFUSALS[rule];
    return new MarshalError(code, message);
  };

  function checkText(text: string): void {
    const bytes = utf8Length(text);
    if (bytes > DEFAULT_CAPS.maxStringBytes) throw refused('string');
    textBytes += bytes;
    if (textBytes > DEFAULT_CAPS.maxTotalBytes) throw refused('total');
  }

  function checkKey(key: string): void {
    if (FORBIDDEN_KEYS.includes(key)) throw new MarshalError('marshal-key', `"${key}"${FORBIDDEN_KEY_SENTENCE}`);
    keyBytes += utf8Length(key);
    if (keyBytes > DEFAULT_CAPS.maxTotalBytes) throw refused('total');
  }

  function countItem(): void {
    items += 1;
    if (items > DEFAULT_CAPS.maxItems) throw refused('items');
  }

  function check(part: unknown, level: number): void {
    if (part === null || typeof part === 'boolean') return;
    if (typeof part === 'string') return checkText(part);
    if (typeof part === 'number') {
      if (Number.isFinite(part)) return;
      throw refused('number');
    }
    if (!Array.isArray(part) && !isPlainRecord(part))
      throw new MarshalError('marshal-type', `cannot marshal a value of type ${typeof part} to the guest`);

    if (level > DEFAULT_CAPS.maxDepth) throw refused('depth');
    if (path.has(part)) throw refused('cycle');
    path.add(part);
    if (Array.isArray(part)) {
      for (const element of part as unknown[]) {
        countItem();
        // A hole becomes null, as in any JSON text.
        if (element !== undefined) check(element, level + 1);
      }
    } else {
      for (const key of Object.keys(part)) {
        checkKey(key);
        countItem();
        check(part[key], level + 1);
      }
    }
    path.delete(part);
  }
  check(value, 1);
}

/** The text by which a value enters the guest. */
export function textForGuest(value: unknown): string {
  checkMarshalled(value);
  return JSON.stringify(value);
}

function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

export function utf8Length(text: string): number {
  let bytes = text.length;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) continue;
    // Each half of a surrogate pair counts for two of its four bytes; one on its own is replaced by three.
    bytes += unit < 0x800 || isInPair(text, index, unit) ? 1 : 2;
  }
  return bytes;
}

function isInPair(text: string, index: number, unit: number): boolean {
  const isHigh = (code: number): boolean => code >= 0xd800 && code < 0xdc00;
  const isLow = (code: number): boolean => code >= 0xdc00 && code < 0xe000;
  return (isHigh(unit) && isLow(text.charCodeAt(index + 1))) || (isLow(unit) && isHigh(text.charCodeAt(index - 1)));
}
