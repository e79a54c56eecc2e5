// A browser stands still while it takes in a long message, so that a long text comes to it in pieces, between which keys
// and frames have their turn. JSON begins with neither sign. Runs in the page too, so it imports nothing.

const PIECE = 64_000;
const MORE = '+';
const LAST = '.';

/** What of a text can go ahead, and what is left of it. */
export function aheadOf(text: string): { pieces: string[]; rest: string } {
  const pieces: string[] = [];
  let at = 0;
  while (text.length - at > PIECE) {
    const end = at + PIECE;
    // The two halves of a sign cannot travel apart.
    const isWhole = !/[\ud800-\udbff]/.test(text.charAt(end - 1));
    pieces.push(MORE + text.slice(at, isWhole ? end : end - 1));
    at = isWhole ? end : end - 1;
  }
  return { pieces, rest: text.slice(at) };
}

/** What comes last, after so many pieces. */
export const lastOf = (rest: string, ahead: number): string => (ahead ? LAST + rest : rest);

/** Puts texts together again: answers each once its last piece is there. */
export function joiner(): (piece: string) => string | null {
  let ahead: string[] = [];
  return (piece) => {
    const sign = piece.charAt(0);
    if (sign === MORE) {
      ahead.push(piece.slice(1));
      return null;
    }
    if (sign !== LAST) return piece;
    const text = ahead.join('') + piece.slice(1);
    ahead = [];
    return text;
  };
}
