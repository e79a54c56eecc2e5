/*
 * Gives Tab, Shift-Tab and Mod-Enter their meaning in lists: nesting items, lifting them out and
 * ticking tasks. `moveItems` finds the selected items in the syntax tree and lets `nest` or `lift`
 * work out the changes for every line of each, so that an item's contents move along with it.
 * Inside code it hands over to the ordinary indenting commands. Tasks are found by a pattern on
 * the line's text instead of the tree.
 */
import { acceptCompletion } from '@codemirror/autocomplete';
import { indentLess, indentMore } from '@codemirror/commands';
import { syntaxTree } from '@codemirror/language';
import { type ChangeSpec, type EditorState, type Extension, Prec, type StateCommand } from '@codemirror/state';
import { keymap } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { isInsideCode } from '../media/inside-code.ts';
import type { EditorOptions } from '../options.ts';

/** The items that the selection begins in or goes over, without those inside of others among them. */
function selectedItems(state: EditorState): readonly SyntaxNode[] {
  const { from, to } = state.selection.main;
  const items: SyntaxNode[] = [];
  for (let line = state.doc.lineAt(from); ; line = state.doc.line(line.number + 1)) {
    // The first character after the indentation, as the indentation itself may not belong to the
    // item.
    const start = line.from + line.text.length - line.text.trimStart().length;
    let node: SyntaxNode | null = syntaxTree(state).resolveInner(start, 1);
    while (node && node.name !== 'ListItem') node = node.parent;
    // An item within one already collected moves with it, and would otherwise be moved twice.
    if (node && !items.some((item) => item.from <= node!.from && item.to >= node!.to)) items.push(node);
    if (line.to >= to || line.number === state.doc.lines) return items;
  }
}

const columnOf = (state: EditorState, position: number): number => position - state.doc.lineAt(position).from;

/** Where the text of an item begins in its line: there its own items begin too. */
function textColumn(state: EditorState, item: SyntaxNode): number {
  const mark = item.getChild('ListMark');
  const end = mark?.to ?? item.from;
  // `- a` gives 2 and `10. a` gives 4: the mark and one space after it.
  return columnOf(state, end) + (/^[ \t]/.test(state.sliceDoc(end, end + 1)) ? 1 : 0);
}

function* linesOf(state: EditorState, { from, to }: SyntaxNode): Generator<{ from: number; text: string }> {
  for (let line = state.doc.lineAt(from); ; line = state.doc.line(line.number + 1)) {
    // Blank lines are passed over, so nesting does not fill them with spaces.
    if (line.text.trim()) yield line;
    if (line.to >= to || line.number === state.doc.lines) return;
  }
}

/** Makes an item the last one below the item before it. */
function nest(state: EditorState, item: SyntaxNode): readonly ChangeSpec[] {
  const before = item.prevSibling;
  // The first item of a list has none before it to go into.
  if (before?.name !== 'ListItem') return [];
  // For `1. a` followed by `2. b` this is 3 - 0, so each line of the second item gets three
  // spaces.
  const insert = ' '.repeat(textColumn(state, before) - columnOf(state, item.from));
  return Array.from(linesOf(state, item), ({ from }) => ({ from, insert }));
}

/** Makes an item the next one after the item that it is in. */
function lift(state: EditorState, item: SyntaxNode): readonly ChangeSpec[] {
  const parent = item.parent?.parent;
  if (parent?.name !== 'ListItem') return [];
  const less = columnOf(state, item.from) - columnOf(state, parent.from);
  return Array.from(linesOf(state, item), ({ from, text }) => {
    const space = text.length - text.trimStart().length;
    // A line indented by less than the item loses only the space it has, never its text.
    return { from, to: from + Math.min(less, space) };
  });
}

/**
 * Outside a form the key counts as handled even when nothing can move; in a form it is then passed
 * on, so that Tab can reach the next field.
 */
const moveItems =
  (change: typeof nest, inCode: StateCommand, inForm: boolean): StateCommand =>
  (target) => {
    const { state, dispatch } = target;
    if (state.readOnly) return false;
    const { from, to } = state.selection.main;
    if (isInsideCode(state, from, to)) return inCode(target);
    const changes = selectedItems(state).flatMap((item) => change(state, item));
    if (changes.length) dispatch(state.update({ changes, userEvent: 'input.indent', scrollIntoView: true }));
    // Leaving a page for a button somewhere would send the next words there. Escape, then Tab leaves it.
    return changes.length > 0 || !inForm;
  };

/**
 * Captures everything up to the opening bracket, quote marks included, and then the mark. In `- [
 * ] a` the first part is 3 characters long, so the mark is at offset 3 of the line.
 */
const TASK = /^(\s*(?:>\s*)*(?:[-+*]|\d+[.)])\s+\[)([ xX])\]/;

const toggleTasks: StateCommand = ({ state, dispatch }) => {
  if (state.readOnly) return false;
  const { from, to } = state.selection.main;
  const changes: ChangeSpec[] = [];
  for (let line = state.doc.lineAt(from); ; line = state.doc.line(line.number + 1)) {
    const [, before = '', mark] = TASK.exec(line.text) ?? [];
    const at = line.from + before.length;
    // Each line is turned over by itself, so a selection with both kinds swaps them.
    if (mark) changes.push({ from: at, to: at + 1, insert: mark === ' ' ? 'x' : ' ' });
    if (line.to >= to || line.number === state.doc.lines) break;
  }
  if (changes.length) dispatch(state.update({ changes, userEvent: 'input' }));
  return changes.length > 0;
};

/**
 * Bindings of the same key run in order until one returns true: Tab takes an open completion
 * first, and moves items only when there is none.
 */
export const listKeys = ({ inForm = false }: Pick<EditorOptions, 'inForm'>): Extension =>
  Prec.high(
    keymap.of([
      { key: 'Tab', run: acceptCompletion },
      { key: 'Tab', run: moveItems(nest, indentMore, inForm), shift: moveItems(lift, indentLess, inForm) },
      { key: 'Mod-Enter', run: toggleTasks },
    ]),
  );
