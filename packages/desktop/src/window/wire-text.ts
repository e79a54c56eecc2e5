import { pack, unpack, type Bytes } from '../ports/codec.ts';

// Page and shell talk in text alone, so byte arrays follow their message in lines of base64. Runs on both sides.

const CHUNK = 0x8000; // as many arguments as every engine takes

export function toText(value: unknown): string {
  const { text, parts } = pack(value);
  return [text, ...parts.map(base64)].join('\n');
}

export function fromText(text: string): unknown {
  const [first = '', ...parts] = text.split('\n');
  return unpack({ text: first, parts: parts.map(bytes) });
}

function base64(part: Bytes): string {
  let binary = '';
  for (let at = 0; at < part.length; at += CHUNK) binary += String.fromCharCode(...part.subarray(at, at + CHUNK));
  return btoa(binary);
}

function bytes(text: string): Bytes {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}
