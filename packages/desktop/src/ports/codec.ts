// What a message port carries, as JSON text with byte arrays beside it. JSON alone loses bytes, dates and fields that
// are undefined; a marked string stands for each of them. Runs in the page too, so it imports nothing.

export type Bytes = Uint8Array<ArrayBuffer>;

interface Packed {
  text: string;
  parts: Bytes[];
}

const MARK = '\u0000';
/** The only way in which JSON can spell it. */
const WRITTEN_MARK = '\\u0000';

export function pack(value: unknown): Packed {
  const parts: Bytes[] = [];
  return { text: JSON.stringify(isPlain(value) ? value : plain(value, parts)), parts };
}

const PIECE_ITEMS = 100;

/** The text of a long value piece by piece, so that others need not wait for the whole. Byte arrays are added to `parts`. */
export function* packedPieces(value: unknown, parts: Bytes[]): Generator<string> {
  const write = (part: unknown): string => JSON.stringify(isPlain(part) ? part : plain(part, parts));
  if (Array.isArray(value)) {
    yield '[';
    for (let at = 0; at < value.length; at += PIECE_ITEMS) {
      if (at > 0) yield ',';
      const items = value.slice(at, at + PIECE_ITEMS);
      if (!items.some(hasMoreInIt)) {
        yield write(items).slice(1, -1);
        continue;
      }
      for (const [place, item] of items.entries()) {
        if (place > 0) yield ',';
        yield* packedPieces(item, parts);
      }
    }
    yield ']';
  } else if (hasMoreInIt(value)) {
    let before = '{';
    for (const [key, field] of Object.entries(value)) {
      yield `${before}${JSON.stringify(key)}:`;
      yield* packedPieces(field, parts);
      before = ',';
    }
    yield '}';
  } else yield write(value);
}

/** Whether it is a list, or a record with lists or records in it whose keys need no mark. */
function hasMoreInIt(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false;
  if (Array.isArray(value)) return true;
  if (Object.getPrototypeOf(value) !== Object.prototype) return false;
  const isMore = Object.values(value).some((field) => typeof field === 'object' && field !== null);
  return isMore && !Object.keys(value).some((key) => key.startsWith(MARK));
}

/** Whether JSON alone loses nothing of it, as of most answers: a look is much quicker than a copy of a long list. */
function isPlain(value: unknown): boolean {
  if (typeof value === 'string') return !value.startsWith(MARK);
  if (typeof value === 'number') return Number.isFinite(value) && !Object.is(value, -0);
  if (typeof value !== 'object') return typeof value === 'boolean';
  if (value === null) return true;
  if (Array.isArray(value)) {
    // A gap reads as undefined.
    for (let at = 0; at < value.length; at++) if (!isPlain(value[at])) return false;
    return true;
  }
  if (Object.getPrototypeOf(value) !== Object.prototype || 'toJSON' in value) return false;
  for (const key in value) {
    if (key.startsWith(MARK) || !isPlain((value as Record<string, unknown>)[key])) return false;
  }
  return true;
}

/** Takes over the given parts: byte arrays in the value are these very ones. */
export function unpack({ text, parts }: Packed): unknown {
  const value: unknown = JSON.parse(text);
  return text.includes(WRITTEN_MARK) ? restored(value, parts) : value;
}

function plain(value: unknown, parts: Bytes[]): unknown {
  switch (typeof value) {
    case 'string':
      return value.startsWith(MARK) ? `${MARK}s${value}` : value;
    case 'number':
      if (Object.is(value, -0)) return `${MARK}f-0`;
      return Number.isFinite(value) ? value : `${MARK}f${value}`;
    case 'boolean':
      return value;
    case 'undefined':
      return `${MARK}u`;
    case 'bigint':
      return `${MARK}n${value}`;
    case 'object':
      return value === null ? null : plainObject(value, parts);
    case 'function':
    case 'symbol':
      throw new TypeError(`A ${typeof value} cannot be sent through a port.`);
  }
}

function plainObject(value: object, parts: Bytes[]): unknown {
  if (Array.isArray(value)) return Array.from(value, (item) => plain(item, parts));
  const prototype: unknown = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== null) {
    if (value instanceof Uint8Array) return `${MARK}b${parts.push(value as Bytes) - 1}`;
    if (value instanceof ArrayBuffer) return `${MARK}a${parts.push(new Uint8Array(value)) - 1}`;
    if (value instanceof Date) return `${MARK}d${value.getTime()}`;
    if (value instanceof Map) return { [`${MARK}m`]: plain([...value], parts) };
    if (value instanceof Set) return { [`${MARK}e`]: plain([...value], parts) };
    const kind = Object.prototype.toString.call(value).slice(8, -1);
    if (kind !== 'Object') throw new TypeError(`A value of type ${kind} cannot be sent through a port.`);
  }
  const record: Record<string, unknown> = {};
  for (const key of Object.keys(value)) {
    put(record, key.startsWith(MARK) ? `${MARK}k${key}` : key, plain((value as typeof record)[key], parts));
  }
  return record;
}

function restored(value: unknown, parts: readonly Bytes[]): unknown {
  if (typeof value === 'string') return value.startsWith(MARK) ? marked(value, parts) : value;
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i++) value[i] = restored(value[i], parts);
    return value;
  }
  const record = value as Record<string, unknown>;
  for (const key of Object.keys(record)) {
    const field = restored(record[key], parts);
    if (!key.startsWith(MARK)) {
      if (field !== record[key]) put(record, key, field);
      continue;
    }
    if (key[1] === 'm') return new Map(field as [unknown, unknown][]);
    if (key[1] === 'e') return new Set(field as unknown[]);
    delete record[key];
    record[key.slice(2)] = field;
  }
  return record;
}

function marked(value: string, parts: readonly Bytes[]): unknown {
  const rest = value.slice(2);
  switch (value.charAt(1)) {
    case 's':
      return rest;
    case 'u':
      return undefined;
    case 'f':
      return Number(rest);
    case 'n':
      return BigInt(rest);
    case 'd':
      return new Date(Number(rest));
    case 'b':
      return partAt(parts, rest);
    case 'a':
      return partAt(parts, rest).slice().buffer;
    default:
      throw new TypeError('This message was written by something else.');
  }
}

function partAt(parts: readonly Bytes[], index: string): Bytes {
  const part = parts[Number(index)];
  if (!part) throw new TypeError('A part of this message is missing.');
  return part;
}

/** Sets a field of any name: assigning to "__proto__" would change the record's prototype instead. */
function put(record: Record<string, unknown>, key: string, value: unknown): void {
  if (key === '__proto__') {
    Object.defineProperty(record, key, { value, enumerable: true, configurable: true, writable: true });
  } else {
    record[key] = value;
  }
}
