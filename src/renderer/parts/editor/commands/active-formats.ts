import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { leadingHighlightColor } from '@corvelane/protocol/model/pages/highlights';
import { ancestors } from './inline-formats.ts';
import { headingAt, LINE_KINDS } from './line-formats.ts';

const KEYS: Readonly<Record<string, string>> = {
  StrongEmphasis: 'bold',
  Emphasis: 'italic',
  Strikethrough: 'strike',
  Highlight: 'highlight',
  InlineCode: 'code',
  Link: 'link',
  WikiLink: 'link',
  FencedCode: 'codeblock',
  CodeBlock: 'codeblock',
};

/** The formats at the cursor, by their keys; a highlight also by its colour, as in "highlight:red". */
export function activeFormats(state: EditorState): ReadonlySet<string> {
  const { head } = state.selection.main;
  const line = state.doc.lineAt(head);
  const active = new Set<string>();

  // Nobody waits for the parser here: the formats are asked for again when it has reached the cursor.
  const tree = syntaxTree(state);
  const heading = headingAt(state, line, tree);
  if (heading) active.add(`h${heading.name.at(-1)}`);
  for (const [key, { pattern }] of Object.entries(LINE_KINDS)) if (pattern.test(line.text)) active.add(key);

  for (const { name, from } of ancestors(tree.resolveInner(head, -1))) {
    const key = KEYS[name];
    if (key) active.add(key);
    if (name !== 'Highlight') continue;
    const color = leadingHighlightColor(state.sliceDoc(from + 2, from + 4));
    active.add(`highlight:${color?.name ?? 'default'}`);
  }
  return active;
}
