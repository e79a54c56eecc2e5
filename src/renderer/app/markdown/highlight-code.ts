import type { Element, Root } from 'hast';
import rehypeHighlight from 'rehype-highlight';

/** The language shows in the first lines; trying every one on all of a long block takes far longer. */
const SAMPLE = 1000;
/** Beyond this, colours cost more time than they save. */
const LONGEST = 50_000;

type File = Parameters<ReturnType<typeof rehypeHighlight>>[1];

/** Colours blocks of code by the language that they name, or else seem to be written in. */
export function highlightCode() {
  const highlight = rehypeHighlight({ detect: true });
  return (tree: Root, file: File): void => {
    for (const code of codeBlocksOf(tree)) {
      const [content] = code.children;
      const source = content?.type === 'text' ? content.value : '';
      if (source.length > LONGEST) code.properties['className'] = ['no-highlight'];
      else if (!code.properties['className'] && source.length > SAMPLE) {
        code.properties['className'] = languageOf(source.slice(0, SAMPLE), file);
      }
    }
    highlight(tree, file);
  };

  function languageOf(source: string, file: File): string[] {
    const code: Element = {
      type: 'element',
      tagName: 'code',
      properties: {},
      children: [{ type: 'text', value: source }],
    };
    const pre: Element = { type: 'element', tagName: 'pre', properties: {}, children: [code] };
    highlight({ type: 'root', children: [pre] }, file);
    const names = code.properties['className'];
    return Array.isArray(names) ? names.map(String) : ['no-highlight'];
  }
}

function codeBlocksOf(parent: Root | Element): Element[] {
  return parent.children.flatMap((child) => {
    if (child.type !== 'element') return [];
    if (child.tagName !== 'pre') return codeBlocksOf(child);
    return child.children.filter((inner) => inner.type === 'element' && inner.tagName === 'code') as Element[];
  });
}
