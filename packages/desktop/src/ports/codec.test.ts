/*
 * Holds the codec to what structuredClone gives, both for values packed in one go and for text
 * written piece by piece. Each case makes the round trip alone and inside a long record, and what
 * cannot be carried must throw.
 */
import { expect, test } from 'vitest';
import { type Bytes, pack, packedPieces, unpack } from './codec.ts';

const shared = new Uint8Array([9, 8]);

test.each<[string, unknown]>([
  ['texts', ['', 'ü', '\u0000', '\u0000u', 'a lone surrogate \ud800']],
  ['numbers', [0, -0, 1.5, NaN, Infinity, -Infinity, 12345678901234567890n]],
  ['nothing, in its three forms', { missing: undefined, none: null, list: [undefined, null] }],
  ['undefined alone', undefined],
  ['dates', [new Date(0), new Date(NaN)]],
  ['bytes deep inside', { files: [{ data: new Uint8Array([0, 255]) }, { data: new Uint8Array() }] }],
  ['the same bytes twice', [shared, shared]],
  ['a part of a longer buffer', new Uint8Array([1, 2, 3, 4]).subarray(1, 3)],
  ['a buffer', new Uint8Array([5, 6]).buffer],
  ['maps and sets', new Map<unknown, unknown>([[{ a: 1 }, new Set([undefined, 'x'])]])],
  ['keys of any name', { '\u0000m': 1, '\u0000': undefined, constructor: 'c', ['__proto__']: { polluted: undefined } }],
])('%s arrive as a structured copy would', (_, value) => {
  expect(unpack(pack(value))).toStrictEqual(structuredClone(value));
  // With pieces of 100 items, 250 copies make three slices, so the commas between slices are tried
  // too.
  const [long, parts]: [unknown, Bytes[]] = [{ first: [], list: Array(250).fill(value), deep: [[{ value }]] }, []];
  expect(unpack({ text: [...packedPieces(long, parts)].join(''), parts })).toStrictEqual(structuredClone(long));
});

test('a record named after the prototype stays a field', () => {
  // JSON.parse makes this an own field, where a literal would set the prototype. Null needs no
  // mark, so no field is rebuilt here.
  const back = unpack(pack(JSON.parse('{"__proto__":{"isAdmin":null}}'))) as object;
  expect(Object.getPrototypeOf(back)).toBe(Object.prototype);
  expect(Object.keys(back)).toEqual(['__proto__']);
});

test.each([() => 0, Symbol('s'), new Float64Array(1), new Error('x'), new Blob([])])('refuses %s', (value) => {
  // The list inside a record makes the refusal come from the recursion.
  expect(() => pack({ deep: [value] })).toThrow('cannot be sent through a port');
});
