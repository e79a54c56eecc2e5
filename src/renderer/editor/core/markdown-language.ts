import {
  commonmarkLanguage,
  deleteMarkupBackward,
  insertNewlineContinueMarkupCommand,
  markdown,
} from '@codemirror/lang-markdown';
import { languages } from '@codemirror/language-data';
import { type Extension, Prec } from '@codemirror/state';
import { keymap } from '@codemirror/view';
import { GFM } from '@lezer/markdown';
import { wikiLinkGrammar } from '../links/wiki-link-grammar.ts';
import { highlightSyntax } from './highlight-syntax.ts';

/** Each language of a code block is loaded when the first block of it shows. */
export const markdownLanguage: readonly Extension[] = [
  markdown({
    base: commonmarkLanguage,
    extensions: [GFM, wikiLinkGrammar, highlightSyntax],
    codeLanguages: languages,
    completeHTMLTags: false,
    addKeymap: false,
  }),
  Prec.high(
    keymap.of([
      // An empty item ends its list; the usual command would first put a blank line between the items.
      { key: 'Enter', run: insertNewlineContinueMarkupCommand({ nonTightLists: false }) },
      { key: 'Backspace', run: deleteMarkupBackward },
    ]),
  ),
];
