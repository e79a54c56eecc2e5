import { GFM, parser } from '@lezer/markdown';

const CODE = new Set(['FencedCode', 'CodeBlock']);
const markdown = parser.configure(GFM);

/** Takes superfluous blank lines out of Markdown; code stays as it is. */
export function tidyMarkdown(text: string): string {
  let tidied = '';
  let end = 0;
  markdown.parse(text).iterate({
    enter({ name, from, to }) {
      if (!CODE.has(name)) return true;
      const start = text.lastIndexOf('\n', from - 1) + 1;
      tidied += tidy(text.slice(end, start)) + text.slice(start, to);
      end = to;
      return false;
    },
  });
  return tidied + tidy(text.slice(end));
}

const tidy = (text: string): string => text.replace(/^ +$/gm, '').replace(/\n{3,}/g, '\n\n');
