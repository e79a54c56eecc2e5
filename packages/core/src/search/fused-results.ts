import type { SearchHit } from '@corvelane/protocol';

/**
 * Joins two ranked lists by reciprocal rank: what stands high in both leads. A page keeps the hit by which it was seen
 * first, so one found by its words shows them highlighted.
 */
export function fuseResults(byWords: readonly SearchHit[], byMeaning: readonly SearchHit[], k = 60): SearchHit[] {
  const found = new Map<string, { hit: SearchHit; score: number }>();
  for (const hits of [byWords, byMeaning]) {
    for (const [position, hit] of hits.entries()) {
      const score = 1 / (k + position + 1);
      const known = found.get(hit.path);
      if (known) known.score += score;
      else found.set(hit.path, { hit, score });
    }
  }
  return [...found.values()].toSorted((a, b) => b.score - a.score).map(({ hit }) => hit);
}
