import { isObject } from './objects.ts';

type Fields = Readonly<Record<string, unknown>>;

const isMap = (value: unknown): value is Fields => isObject(value) && !Array.isArray(value);

/**
 * Lays changes over a record. Fields named in `mergedPerKey` hold maps and merge entry by entry, all others are
 * replaced whole. A null entry asks for a removal, which is carried out or kept for whoever gets the changes next.
 */
export function mergeFields(
  base: Fields,
  changes: Fields,
  removals: 'apply' | 'keep',
  mergedPerKey: readonly string[],
): Record<string, unknown> {
  const merged: Record<string, unknown> = { ...base, ...changes };
  for (const field of mergedPerKey) {
    const changed = changes[field];
    if (!isMap(changed)) continue;
    const entries = new Map(Object.entries(isMap(base[field]) ? base[field] : {}));
    for (const [key, value] of Object.entries(changed)) {
      if (value === null && removals === 'apply') entries.delete(key);
      else entries.set(key, value);
    }
    merged[field] = Object.fromEntries(entries);
  }
  return merged;
}
