/** A coloured highlight carries its colour's marker right after the opening "==". */
export const HIGHLIGHT_COLORS = [
  { name: 'red', emoji: '🔴' },
  { name: 'orange', emoji: '🟠' },
  { name: 'yellow', emoji: '🟡' },
  { name: 'green', emoji: '🟢' },
  { name: 'blue', emoji: '🔵' },
  { name: 'purple', emoji: '🟣' },
] as const;
export type HighlightColor = (typeof HIGHLIGHT_COLORS)[number]['name'];

export const highlightColorEmoji = (name: string): string =>
  HIGHLIGHT_COLORS.find((color) => color.name === name)?.emoji ?? '';

/** The colour that a text's first character stands for, with the marker's length. */
export function leadingHighlightColor(text: string): { name: HighlightColor; length: number } | undefined {
  const color = HIGHLIGHT_COLORS.find(({ emoji }) => text.startsWith(emoji));
  return color && { name: color.name, length: color.emoji.length };
}
