import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { highlightTree } from '@lezer/highlight';
import { textNames } from '../core/text-style.ts';

/** A stretch of text with the classes that it has on the page. */
export interface StyledText {
  readonly text: string;
  readonly classes: string;
}

const SYNTAX = /\bcvl-syntax\b/;
const CODE = /\bcvl-monospace\b/;
/** A backslash takes the meaning from the sign after it, and is no part of the text. */
const ESCAPE = /\\([!-/:-@[-`{-~])/g;

/** Text as the page shows it, for what is drawn in its place: bold, in code letters, without the marks. */
export function styledText(state: EditorState, from: number, to: number): readonly StyledText[] {
  const found: StyledText[] = [];
  const add = (start: number, end: number, classes: string): void => {
    if (start >= end || SYNTAX.test(classes)) return;
    const source = state.sliceDoc(start, end);
    found.push({ text: CODE.test(classes) ? source : source.replace(ESCAPE, '$1'), classes });
  };
  let position = from;
  const put = (start: number, end: number, classes: string): void => {
    const [first, last] = [Math.max(start, position), Math.min(end, to)];
    add(position, first, '');
    add(first, last, classes);
    position = Math.max(position, last);
  };
  // The highlighter would go through all blocks of a long page to find the one.
  const block = syntaxTree(state).topNode.childAfter(from);
  if (block && block.from <= from) {
    const { from: start } = block;
    highlightTree(
      block.toTree(),
      textNames,
      (a, b, classes) => put(start + a, start + b, classes),
      from - start,
      to - start,
    );
  }
  add(position, to, '');
  return found;
}

export const isSameText = (a: readonly StyledText[], b: readonly StyledText[]): boolean =>
  a.length === b.length &&
  a.every(({ text, classes }, index) => b[index]!.text === text && b[index]!.classes === classes);

export const drawText = (text: readonly StyledText[]): readonly Node[] =>
  text.map(({ text: content, classes }) => {
    const span = document.createElement('span');
    span.className = classes;
    span.textContent = content;
    return span;
  });
