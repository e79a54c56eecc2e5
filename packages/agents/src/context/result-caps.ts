// Keeps long tool results out of the conversation: a preview stands there, and the whole text is one read away.

const RESULT_CAP_CHARS = 50_000;
const RESULT_WINDOW_SHARE = 0.15;
const CHARS_PER_TOKEN = 4;
export const RESULT_PREVIEW_CHARS = 1500;

/** The longest result, in characters, that a conversation takes whole. */
export function resultCap(contextWindow?: number): number {
  if (contextWindow === undefined) return RESULT_CAP_CHARS;
  const share = Math.floor(contextWindow * CHARS_PER_TOKEN * RESULT_WINDOW_SHARE);
  return Math.min(RESULT_CAP_CHARS, Math.max(RESULT_PREVIEW_CHARS, share));
}

const grouped = (count: number): string => count.toLocaleString('en-US');

const previewOf = (text: string, keep: number, key: string): string =>
  `${text.slice(0, keep)}\n\nShowing ${grouped(keep)} of ${grouped(text.length)} characters. ` +
  `Read it whole with read_file at result://${key}.`;

/** Stores a whole text under a key of the conversation. */
export type ResultSpill = (key: string, text: string) => Promise<void>;

export async function spillOver(
  text: string,
  { cap, keep, key, spill }: { cap: number; keep: number; key: string; spill: ResultSpill },
): Promise<string> {
  if (text.length <= cap) return text;
  await spill(key, text);
  return previewOf(text, keep, key);
}
