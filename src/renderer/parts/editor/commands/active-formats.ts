import type { EditorState } from '@codemirror/state';
import { leadingHighlightColor } from '@corvelane/protocol/model/pages/highlights';
import { ancestors, treeUpTo } from './inline-formats.ts';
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

  const heading = headingAt(state, line);
  if (heading) active.add(`h${heading.name.at(-1)}`);
  for (const [key, { pattern }] of Object.entries(LINE_KINDS)) if (pattern.test(line.text)) active.add(key);

  for (const { name, from } of ancestors(treeUpTo(state, head).resolveInner(head, -1))) {
    const key = KEYS[name];
    if (key) active.add(key);
    if (name !== 'Highlight') continue;
    const color = leadingHighlightColor(state.sliceDoc(from + 2, from + 4));
    active.add(`highlight:${color?.name ?? 'default'}`);
  }
  return active;
}
