import { isObject } from './objects.ts';
import { firstIssueSentence } from './problem.ts';
import type { z } from './schema.ts';

/** Why a decoded JSON file is no valid manifest, or null when it is one. */
export function manifestProblem(
  manifest: z.ZodType,
  value: unknown,
  fieldSentences?: Readonly<Record<string, string>>,
): string | null {
  if (!isObject(value) || Array.isArray(value)) return 'the file must contain a JSON object';
  return firstIssueSentence(manifest, value, fieldSentences) ?? null;
}
