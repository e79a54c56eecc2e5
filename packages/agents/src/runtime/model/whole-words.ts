/** Some scripts have no spaces between their words. */
const ENDS_A_WORD = /[\s\p{Lo}]/u;
/** Words longer than this are no words, and nobody should wait for their end. */
const LONGEST_WORD = 200;

/**
 * All that a text in the making has of whole words; nothing while its first word goes on. Windows are sent it in one
 * piece: some models write a page at once, and an event for each of its words would keep a window busy for a minute.
 */
export function wholeWords(text: string): string | null {
  const from = Math.max(0, text.length - LONGEST_WORD);
  for (let end = text.length; end > from; end -= 1) {
    if (ENDS_A_WORD.test(text[end - 1]!)) return text.slice(0, end);
  }
  return text.length > LONGEST_WORD ? text : null;
}
