/** JSON with the keys of every object in order, or null for what JSON cannot hold. Nothing at all has a text too. */
export function canonicalJson(value: unknown): string | null {
  try {
    return JSON.stringify(value, (_, field: unknown) => (isPlain(field) ? sorted(field) : field)) ?? 'undefined';
  } catch {
    return null;
  }
}

const isPlain = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const sorted = (value: object): object =>
  Object.fromEntries(Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1)));
