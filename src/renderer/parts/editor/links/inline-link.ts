import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';

interface Span {
  readonly from: number;
  readonly to: number;
}

/** The parts of "[label](address)", which is also how a picture is written after its "!". */
interface InlineLink {
  readonly label: Span;
  /** Without the angle brackets that it may stand in; null for "()". */
  readonly address: Span | null;
}

/** Null for a link whose address stands elsewhere on the page. */
export function readInlineLink(state: EditorState, node: SyntaxNode): InlineLink | null {
  const [open, close, addressOpen, end] = node.getChildren('LinkMark');
  if (!open || !close || !addressOpen || !end) return null;
  const label = { from: open.to, to: close.from };
  // A label may hold an address too.
  const url = node.getChildren('URL').find(({ from }) => from >= addressOpen.to);
  if (!url) return { label, address: null };
  const bracketed = state.sliceDoc(url.from, url.from + 1) === '<';
  return { label, address: bracketed ? { from: url.from + 1, to: url.to - 1 } : { from: url.from, to: url.to } };
}

/** The innermost node of a kind around a position, looking back: a node that ends there counts. */
export function enclosingNode(state: EditorState, position: number, kinds: readonly string[]): SyntaxNode | null {
  let node: SyntaxNode | null = syntaxTree(state).resolveInner(position, -1);
  while (node && !kinds.includes(node.name)) node = node.parent;
  return node;
}
