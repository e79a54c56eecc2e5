import type { Reply } from './route.ts';

/** A page of the account site. The content is HTML, the title plain text. */
export const page = (title: string, content: string, status = 200): Reply => ({
  status,
  headers: { 'content-type': 'text/html; charset=utf-8' },
  body: `<!doctype html><meta charset="utf-8"><title>${escaped(title)}</title>
<body style="font: 16px/1.6 system-ui; max-width: 26rem; margin: 18vh auto"><h1>${escaped(title)}</h1>${content}`,
});

export const escaped = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;');
