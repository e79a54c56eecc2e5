import rehypeStringify from 'rehype-stringify';
import remarkBreaks from 'remark-breaks';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import remarkRehype from 'remark-rehype';
import { unified } from 'unified';
import { highlightCode } from './highlight-code.ts';
import { sanitizeProse } from './sanitize.ts';
import { splitBlocks } from './split-blocks.ts';
import { isTangled } from './tangled.ts';
import { callouts, highlights, wikiLinks } from './workspace-syntax.ts';

/** Where single line breaks stay, as in a chat, and where they only join lines. */
const PROCESSORS = { breaks: markdownProcessor(true), joined: markdownProcessor(false) };

function markdownProcessor(breaks: boolean) {
  return unified()
    .use(remarkParse)
    .use(remarkGfm)
    .use(callouts)
    .use(highlights)
    .use(breaks ? [remarkBreaks] : [])
    .use(wikiLinks)
    .use(remarkRehype)
    .use(highlightCode)
    .use(rehypeStringify)
    .freeze();
}

const KEPT_BLOCKS = 2000;
const rendered = new Map<string, string>();

/** Markdown as safe HTML. Raw HTML in the text is dropped. */
export function renderMarkdown(markdown: string, { breaks = false } = {}): string {
  if (!markdown.trim()) return '';
  return splitBlocks(markdown)
    .map((block) => renderBlock(block, breaks ? 'breaks' : 'joined'))
    .join('\n');
}

/** A reply that is still being written repeats all of its blocks but the last. */
function renderBlock(markdown: string, variant: keyof typeof PROCESSORS): string {
  const key = variant + markdown;
  const html = rendered.get(key) ?? convert(markdown, variant);
  rendered.delete(key);
  rendered.set(key, html);
  if (rendered.size > KEPT_BLOCKS) rendered.delete(rendered.keys().next().value!);
  return html;
}

function convert(markdown: string, variant: keyof typeof PROCESSORS): string {
  if (isTangled(markdown)) return plain(markdown);
  try {
    return sanitizeProse(String(PROCESSORS[variant].processSync(markdown)));
  } catch (error) {
    console.warn('A text could not be read as Markdown', error);
    return plain(markdown);
  }
}

function plain(text: string): string {
  const element = document.createElement('pre');
  element.textContent = text;
  return element.outerHTML;
}
