/*
 * Looks through the syntax tree over a range for code blocks and inline code, and goes no deeper
 * once one is found.
 */
import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';

const CODE = new Set(['FencedCode', 'CodeBlock', 'InlineCode']);

/** Whether a range overlaps code, where Markdown has no meaning. */
export function isInsideCode(state: EditorState, from: number, to: number): boolean {
  let inside = false;
  syntaxTree(state).iterate({
    from,
    to,
    enter: (node) => {
      if (node.from >= to && from < to) return false;
      if (CODE.has(node.name) && (node.to > from || isOpenFence(node.node, from, to))) inside = true;
      return !inside;
    },
  });
  return inside;
}

/**
 * An empty range at the very end of a fence is inside it only while the closing mark is missing.
 */
const isOpenFence = (node: { name: string; getChildren(name: string): unknown[] }, from: number, to: number): boolean =>
  from === to && node.name === 'FencedCode' && node.getChildren('CodeMark').length < 2;
