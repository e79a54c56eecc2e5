/** Replaces the one place where a text stands. Places that overlap count as several. */
export function replaceOnce(text: string, old: string, replacement: string): { text: string } | 'missing' | 'repeated' {
  const at = text.indexOf(old);
  if (at < 0) return 'missing';
  if (text.includes(old, at + 1)) return 'repeated';
  return { text: text.slice(0, at) + replacement + text.slice(at + old.length) };
}
