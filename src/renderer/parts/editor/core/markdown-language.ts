import {
  commonmarkLanguage,
  deleteMarkupBackward,
  insertNewlineContinueMarkupCommand,
  markdown,
} from '@codemirror/lang-markdown';
import { Language } from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { type Extension, Prec, type StateCommand } from '@codemirror/state';
import { keymap } from '@codemirror/view';
import { styleTags, tags } from '@lezer/highlight';
import { GFM, type MarkdownConfig } from '@lezer/markdown';
import { wikiLinkGrammar } from '../links/wiki-link-grammar.ts';
import { tableGrammar } from '../tables/table-grammar.ts';
import { highlightSyntax } from './highlight-syntax.ts';
import { longParagraphs } from './long-paragraphs.ts';
import { plainWords } from './plain-words.ts';
import { SplicingParser } from './splicing-parser.ts';

/**
 * An empty item ends its list. A blank line has to stay between the two, or what comes next would belong to the last item.
 */
const endList: StateCommand = ({ state, dispatch }) => {
  const { main } = state.selection;
  const line = state.doc.lineAt(main.head);
  const isEmptyItem = /^(?:[-+*]|\d+[.)])[ \t]+(?:\[[ xX]\][ \t]*)?$/.test(line.text);
  const follows = line.number > 1 && state.doc.line(line.number - 1).text.trim() !== '';
  if (state.readOnly || !main.empty || main.head !== line.to || !isEmptyItem || !follows) return false;
  const changes = { from: line.from, to: line.to, insert: '\n' };
  dispatch(state.update({ changes, selection: { anchor: line.from + 1 }, userEvent: 'input', scrollIntoView: true }));
  return true;
};

/** A task's box and the name of a block's language are no part of the text either. */
const quietMarks: MarkdownConfig = {
  props: [styleTags({ TaskMarker: tags.processingInstruction, CodeInfo: tags.processingInstruction })],
};

/** Each language of a code block is loaded when the first block of it shows. */
const { language, support } = markdown({
  base: commonmarkLanguage,
  extensions: [GFM, tableGrammar, wikiLinkGrammar, highlightSyntax, quietMarks, plainWords, longParagraphs],
  codeLanguages: languages,
  completeHTMLTags: false,
  addKeymap: false,
});

export const markdownLanguage: readonly Extension[] = [
  new Language(language.data, new SplicingParser(language.parser), [], language.name),
  support,
  Prec.high(
    keymap.of([
      { key: 'Enter', run: endList },
      { key: 'Enter', run: insertNewlineContinueMarkupCommand({ nonTightLists: false }) },
      { key: 'Backspace', run: deleteMarkupBackward },
    ]),
  ),
];
