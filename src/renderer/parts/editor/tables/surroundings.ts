/*
 * Walks from a table up through its enclosing nodes, counting list items and choosing classes for
 * the quote or callout around it.
 */
import type { EditorState } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import { calloutAt } from '../../../app/markdown/callout-header.ts';
import { calloutLook } from '../../../app/markdown/callout-types.ts';

/** How the lines around a table are dressed, so that it stands among them. */
export interface Surroundings {
  readonly className: string;
  readonly listLevel: number;
}

export function surroundingsOf(state: EditorState, table: SyntaxNode): Surroundings {
  let className = '';
  let listLevel = 0;
  for (let node = table.parent; node; node = node.parent) {
    if (node.name === 'ListItem') listLevel++;
    // Each quote further out overwrites `className`, so the outermost one decides the look.
    if (node.name !== 'Blockquote') continue;
    const callout = calloutAt(state, node.from);
    // Marked as last only where the callout ends together with the table.
    const last = node.to === table.to ? ' cvl-callout-last' : '';
    className = callout ? `cvl-callout cvl-callout-${calloutLook(callout.type).tone}${last}` : 'cvl-quote-line';
  }
  return { className: listLevel ? `${className} cvl-list-line`.trim() : className, listLevel };
}
