const STOP_WORDS = new Set(
  (
    'a an and are as at be by for from has he in is it its of on or she that the this to was were will with you i we ' +
    'they not but if so do does'
  ).split(' '),
);

/**
 * Turns a text into numbers without a model: its words and their triples of letters, each counted at a hashed place.
 * Finds shared words, endings and slips of spelling; knows no synonyms.
 */
export function hashedNgrams(text: string, dimensions: number): Float32Array<ArrayBuffer> {
  const vector = new Float32Array(dimensions);
  const add = (feature: string, weight: number): void => {
    const hash = hashOf(feature);
    // A sign of its own lets features that share a place cancel out instead of adding up.
    vector[hash % dimensions]! += hash & 0x40000000 ? weight : -weight;
  };
  for (const [word, count] of wordCounts(text)) {
    const weight = 1 + Math.log(count);
    const padded = `<${word}>`;
    add(`w${word}`, weight / 2);
    for (let at = 0; at < word.length; at++) add(`g${padded.slice(at, at + 3)}`, weight / Math.sqrt(word.length));
  }
  return normalized(vector);
}

function wordCounts(text: string): Map<string, number> {
  const counts = new Map<string, number>();
  const plain = text.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase();
  for (const [word] of plain.matchAll(/[\p{L}\p{N}]+/gu)) {
    if (!STOP_WORDS.has(word)) counts.set(word, (counts.get(word) ?? 0) + 1);
  }
  return counts;
}

/** FNV-1a with a final mix: similar words have to land far apart. */
function hashOf(text: string): number {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  hash = Math.imul(hash ^ (hash >>> 16), 0x7feb352d);
  hash = Math.imul(hash ^ (hash >>> 15), 0x846ca68b);
  return (hash ^ (hash >>> 16)) >>> 0;
}

/** Scales a vector to length 1 in place; nothing but zeros stays as it is. */
export function normalized<T extends Float32Array>(vector: T): T {
  let squares = 0;
  for (const value of vector) squares += value * value;
  const length = Math.sqrt(squares);
  if (length > 0) for (let at = 0; at < vector.length; at++) vector[at]! /= length;
  return vector;
}
