const PALETTE = [
  '#8b7cf6',
  '#f472b6',
  '#84cc16',
  '#22d3ee',
  '#fb923c',
  '#34d399',
  '#60a5fa',
  '#e879f9',
  '#facc15',
  '#2dd4bf',
] as const;

/** The same name has the same colour every time. */
export function usageColour(name: string): string {
  let hash = 2166136261;
  for (const character of name) hash = Math.imul(hash ^ character.charCodeAt(0), 16777619);
  return PALETTE[(hash >>> 0) % PALETTE.length]!;
}
