const LONGEST = 100;

/** What the person's other devices call this one, from the name of the computer or the one they gave it. */
export const deviceLabel = (name: string): string =>
  name
    .trim()
    .replace(/\.local$/i, '')
    .slice(0, LONGEST)
    .trim();
