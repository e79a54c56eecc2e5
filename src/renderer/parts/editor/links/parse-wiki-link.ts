export interface WikiLink {
  readonly target: string;
  readonly alias?: string;
}

/** Takes the link with its brackets or without them. */
export function parseWikiLink(source: string): WikiLink {
  const body = source.replace(/^\[\[/, '').replace(/\]\]$/, '');
  const bar = body.indexOf('|');
  if (bar < 0) return { target: body.trim() };
  const alias = body.slice(bar + 1).trim();
  return { target: body.slice(0, bar).trim(), ...(alias && { alias }) };
}
