export interface Rewrite {
  markdown: string;
  /** How many references changed. */
  rewrites: number;
}

/** Replaces ranges of a text, given in order, and leaves all else as it is. */
export function splice(text: string, changes: readonly { start: number; end: number; text: string }[]): Rewrite {
  const pieces: string[] = [];
  let copied = 0;
  for (const change of changes) {
    pieces.push(text.slice(copied, change.start), change.text);
    copied = change.end;
  }
  return { markdown: pieces.join('') + text.slice(copied), rewrites: changes.length };
}
