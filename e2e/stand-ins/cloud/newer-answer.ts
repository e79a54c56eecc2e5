import { isObject } from '@corvelane/protocol/util/objects';
import type { z } from '@corvelane/protocol/util/schema';

const ADDED = 'addedByNewerCloud';

/**
 * The answer as a newer cloud would give it, with a key more in every record that this version knows only in part, so
 * that a client which reads strictly fails at once. The record itself tells where: it complains about such keys.
 */
export function newerAnswer(schema: z.ZodType, answer: unknown): unknown {
  const complaints = schema.safeParse(stuffed(answer)).error?.issues ?? [];
  const newer = structuredClone(answer);
  for (const { code, path } of complaints) {
    if (code !== 'unrecognized_keys') continue;
    const holder = path.reduce<unknown>((value, step) => (isObject(value) ? Reflect.get(value, step) : null), newer);
    if (isObject(holder)) Reflect.set(holder, ADDED, true);
  }
  return newer;
}

function stuffed(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(stuffed);
  if (!isObject(value)) return value;
  return { ...Object.fromEntries(Object.entries(value).map(([key, field]) => [key, stuffed(field)])), [ADDED]: true };
}
