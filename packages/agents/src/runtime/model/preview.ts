const MAX_PREVIEW_CHARS = 400;

/** What windows see of a tool call's arguments or result: short, and without the long texts of an object. */
export function previewArgs(value: unknown): string {
  const text = JSON.stringify(value) ?? '';
  if (text.length <= MAX_PREVIEW_CHARS) return text;
  if (typeof value !== 'object' || value === null) return `${text.slice(0, MAX_PREVIEW_CHARS)}…`;
  const short = Object.entries(value).filter(([, field]) => !isLongText(field));
  return JSON.stringify(Object.fromEntries(short));
}

const isLongText = (value: unknown): boolean => typeof value === 'string' && value.length > MAX_PREVIEW_CHARS;
