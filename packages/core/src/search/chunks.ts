/** Whole paragraphs of a page that are searched by meaning together. */
export interface Chunk {
  text: string;
  /** The line of the file on which its first paragraph begins, from 1. */
  line: number;
}

/** Cuts a page into chunks. A paragraph is never split, however long it is. */
export function chunkMarkdown(text: string, mostCharacters = 900): Chunk[] {
  const chunks: Chunk[] = [];
  const bodyStart = frontmatterLength(text);
  let line = 1 + lineBreaksIn(text.slice(0, bodyStart));
  let current: Chunk | null = null;
  // The capture keeps the separators, whose lines count too.
  for (const piece of text.slice(bodyStart).split(/(\n{2,})/)) {
    const paragraph = piece.trim();
    if (paragraph && (!current || current.text.length + paragraph.length + 2 > mostCharacters)) {
      current = { text: paragraph, line: line + lineBreaksIn(piece.slice(0, piece.indexOf(paragraph))) };
      chunks.push(current);
    } else if (paragraph && current) {
      current.text += `\n\n${paragraph}`;
    }
    line += lineBreaksIn(piece);
  }
  return chunks;
}

function frontmatterLength(text: string): number {
  if (!text.startsWith('---\n')) return 0;
  const closing = text.indexOf('\n---', 3);
  if (closing < 0) return 0;
  const end = text.indexOf('\n', closing + 1);
  return end < 0 ? text.length : end + 1;
}

const lineBreaksIn = (text: string): number => text.split('\n').length - 1;
