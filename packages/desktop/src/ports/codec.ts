// What a message port carries, as JSON text with byte arrays beside it. JSON alone loses bytes, dates and fields that
// are undefined; a marked string stands for each of them. Runs in the page too, so it imports nothing.

export type Bytes = Uint8Array<ArrayBuffer>;

export interface Packed {
  text: string;
  parts: Bytes[];
}

const MARK = '\u0000';
/** The only way in which JSON can spell it. */
const WRITTEN_MARK = '\\u0000';

export function pack(value: unknown): Packed {
  const parts: Bytes[] = [];
  return { text: JSON.stringify(plain(value, parts)), parts };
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
