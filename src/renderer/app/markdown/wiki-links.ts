export interface WikiLink {
  start: number;
  end: number;
  target: string;
  label: string;
}

// Cuts a text at each "]" and line break, so that every stretch is looked at once, however many brackets it opens.
const STRETCH = /[^\]\r\n]+(\]\])?|[\]\r\n]/g;

/** Finds "[[target]]" and "[[target|label]]". */
export function wikiLinksIn(text: string): WikiLink[] {
  if (!text.includes('[[')) return [];
  const links: WikiLink[] = [];
  for (const { 0: stretch, 1: closed, index } of text.matchAll(STRETCH)) {
    const start = closed ? stretch.search(/\[\[(?!\|)/) : -1;
    if (start < 0) continue;
    const [target = '', ...labels] = stretch.slice(start + 2, -2).split('|');
    const label = labels.length ? labels.join('|') : target;
    if (!target.trim() || !label) continue;
    links.push({ start: index + start, end: index + stretch.length, target: target.trim(), label: label.trim() });
  }
  return links;
}

/** For a value that is one wiki link and nothing else. */
export function parseWikiLinkValue(text: string): Pick<WikiLink, 'target' | 'label'> | null {
  const value = text.trim();
  const [link] = wikiLinksIn(value);
  return link && link.start === 0 && link.end === value.length ? { target: link.target, label: link.label } : null;
}
