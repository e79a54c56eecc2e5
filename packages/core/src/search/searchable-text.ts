/** Larger than any book. What is longer was written by a program, and taking it all in would keep everybody waiting. */
const MOST_SEARCHED_CHARACTERS = 4_000_000;

/** The part of a document that search knows. */
export const searchableText = (text: string): string => text.slice(0, MOST_SEARCHED_CHARACTERS);
