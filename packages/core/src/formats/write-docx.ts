/*
 * Builds a .docx in three steps: the Markdown is freed of characters XML forbids and split into
 * blocks, each block becomes one or more paragraphs, and the packer zips the result. Looks are
 * given by style and numbering names that the document's own settings must define or Word must
 * know.
 */
import { plainText } from '@corvelane/protocol/model/pages/plain-text';
import { AlignmentType, Document, LevelFormat, Packer, Paragraph, TextRun, type IParagraphOptions } from 'docx';
import { parseBlocks, type Block } from './markdown-blocks.ts';
import { xmlText } from './xml-text.ts';

/**
 * Links numbered paragraphs to the list defined in `renderDocx`; both places must use the same
 * name.
 */
const NUMBERING = 'ol';
const QUOTE_STYLE = 'IntenseQuote';
const CODE_FONT = 'Courier New';
const HEADINGS = ['Heading1', 'Heading2', 'Heading3', 'Heading4', 'Heading5', 'Heading6'] as const;

/** Makes a word-processor document from Markdown. */
export async function renderDocx(markdown: string): Promise<Uint8Array> {
  // Flattened because a code block of several lines gives several paragraphs.
  const paragraphs = parseBlocks(xmlText(markdown)).flatMap(paragraphsOf);
  const document = new Document({
    styles: {
      default: { document: { paragraph: { spacing: { after: 120 } } } },
      // Named by the documents, but not brought along by the writer.
      paragraphStyles: [
        {
          id: QUOTE_STYLE,
          name: 'Intense Quote',
          basedOn: 'Normal',
          next: 'Normal',
          quickFormat: true,
          run: { italics: true },
          paragraph: { indent: { left: 720, right: 720 }, spacing: { before: 120, after: 120 } },
        },
      ],
    },
    numbering: {
      config: [
        {
          reference: NUMBERING,
          levels: [
            {
              level: 0,
              format: LevelFormat.DECIMAL,
              text: '%1.',
              alignment: AlignmentType.LEFT,
              style: { paragraph: { indent: { left: 720, hanging: 360 } } },
            },
          ],
        },
      ],
    },
    sections: [{ children: paragraphs.length > 0 ? paragraphs : [new Paragraph({})] }],
  });
  return Packer.toBuffer(document);
}

function paragraphsOf(block: Block): Paragraph[] {
  // Code skips `plainText`, since asterisks and the like belong to it. Without space after each
  // paragraph the lines stay together as one block.
  if (block.kind === 'code') {
    return block.text
      .split('\n')
      .map(
        (line) => new Paragraph({ spacing: { after: 0 }, children: [new TextRun({ text: line, font: CODE_FONT })] }),
      );
  }
  return [new Paragraph({ ...lookOf(block), children: [new TextRun(plainText(block.text))] })];
}

function lookOf({ kind, level }: Block): IParagraphOptions {
  switch (kind) {
    case 'heading':
      // Levels count from 1 and the array from 0: level 2 picks index 1, `Heading2`.
      return { heading: HEADINGS[Math.min(level, HEADINGS.length) - 1] };
    case 'bullet':
      return { bullet: { level: 0 } };
    case 'numbered':
      return { numbering: { reference: NUMBERING, level: 0 } };
    case 'quote':
      return { style: QUOTE_STYLE };
    case 'code':
    case 'paragraph':
      return {};
  }
}
