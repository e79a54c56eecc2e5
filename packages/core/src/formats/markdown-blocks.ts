/**
 * Turns Markdown into a flat list of blocks in one pass over its lines. A line is a fence, code
 * inside an open fence, a block of its own, or part of a paragraph that grows until something else
 * ends it. Inline marks stay in the text for the caller.
 */
export interface Block {
  kind: 'paragraph' | 'heading' | 'bullet' | 'numbered' | 'quote' | 'code';
  text: string;
  /** 1 to 6 for a heading, else 0. */
  level: number;
}

/**
 * Seven hashes do not match, as whitespace must follow at most six; such a line is paragraph text.
 */
const HEADING = /^(#{1,6})\s+(\S.*)$/s;
const BULLET = /^\s*[-*+]\s+(\S.*)$/s;
const NUMBERED = /^\s*\d+[.)]\s+(\S.*)$/s;
const QUOTE = /^> ?(.*)$/s;

/** Reads Markdown as the flat row of blocks that a word-processor document is. */
export function parseBlocks(markdown: string): Block[] {
  const blocks: Block[] = [];
  let paragraph: string[] = [];
  let fence: string[] | null = null;

  const add = (kind: Block['kind'], text: string, level = 0): void => void blocks.push({ kind, text, level });
  const endParagraph = (): void => {
    if (paragraph.length > 0) add('paragraph', paragraph.join(' '));
    paragraph = [];
  };

  for (const line of markdown.replaceAll('\r\n', '\n').split('\n')) {
    if (line.trimStart().startsWith('```')) {
      if (fence) add('code', fence.join('\n'));
      else endParagraph();
      fence = fence ? null : [];
      continue;
    }
    if (fence) {
      fence.push(line);
      continue;
    }
    const block = readLine(line);
    // The waiting paragraph must be added before the new block, or the two would swap places.
    if (block || line.trim() === '') endParagraph();
    else paragraph.push(line.trim());
    if (block) blocks.push(block);
  }
  // A fence that is never closed still yields its code.
  if (fence) add('code', fence.join('\n'));
  endParagraph();
  return blocks;
}

function readLine(line: string): Block | null {
  const heading = HEADING.exec(line);
  if (heading) return { kind: 'heading', text: heading[2]!, level: heading[1]!.length };
  const kinds = [
    ['bullet', BULLET],
    ['numbered', NUMBERED],
    ['quote', QUOTE],
  ] as const;
  for (const [kind, pattern] of kinds) {
    const [, text] = pattern.exec(line) ?? [];
    if (text !== undefined) return { kind, text, level: 0 };
  }
  return null;
}
