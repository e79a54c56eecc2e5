import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { SyntaxNodeRef } from '@lezer/common';
import type { Stretch } from './reparsed.ts';

/** Goes through the blocks of a stretch, but not through the text in them, which may be long. */
export function eachBlock(
  state: EditorState,
  { from, to }: Stretch,
  enter: (block: SyntaxNodeRef) => boolean | void,
  leave?: (block: SyntaxNodeRef) => void,
): void {
  syntaxTree(state).iterate({
    from,
    to,
    enter: (node) => enter(node) !== false && !node.type.is('LeafBlock'),
    ...(leave && { leave }),
  });
}
