/** The name under which a Markdown file becomes a page here; nothing for any other file. */
export function markdownPageName(path: string): string | null {
  if (!/\.(?:md|markdown)$/i.test(path)) return null;
  return path.replace(/\.markdown$/i, '.md');
}
