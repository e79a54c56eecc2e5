import { nameCandidates } from '../workspace/free-names.ts';

/**
 * The path, or the first free one beside it. Somebody may still take it before it is written: write create-only, and ask
 * again when that is refused.
 */
export async function freePath(wanted: string, taken: (path: string) => boolean | Promise<boolean>): Promise<string> {
  let candidate = wanted;
  for (candidate of nameCandidates(wanted)) if (!(await taken(candidate))) break;
  return candidate;
}
