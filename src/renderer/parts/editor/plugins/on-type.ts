import { EditorState, type Extension, type Text, type Transaction } from '@codemirror/state';
import type { OnTypeEdit, OnTypeRequest, PluginEditorExtensions } from '../options.ts';

const WINDOW = 4096;
/** No character that people write is longer. */
const LONGEST_CHARACTER = 64;
const characters = new Intl.Segmenter(undefined, { granularity: 'grapheme' });

/** Lets plugins change the text around the cursor as part of what was just typed. */
export const onTypeHook = (onType: NonNullable<PluginEditorExtensions['onType']>): Extension =>
  EditorState.transactionFilter.of((transaction) => {
    if (!transaction.docChanged || !transaction.isUserEvent('input.type')) return transaction;
    const request = onTypeRequest(transaction);
    const edit = request && ask(onType, request);
    if (!edit) return transaction;
    const { start } = request.window;
    const changes = { from: start + edit.from, to: start + edit.to, insert: edit.insert };
    return [transaction, { changes, sequential: true }];
  });

function ask(onType: (request: OnTypeRequest) => OnTypeEdit | null, request: OnTypeRequest): OnTypeEdit | null {
  try {
    const edit = onType(request);
    return edit && edit.from >= 0 && edit.to >= edit.from && edit.to <= request.window.text.length ? edit : null;
  } catch (error) {
    console.warn('A plugin failed while somebody typed', error);
    return null;
  }
}

function onTypeRequest({ changes, newDoc, newSelection }: Transaction): OnTypeRequest | null {
  const changed: { from: number; to: number }[] = [];
  changes.iterChangedRanges((_fromA, _toA, from, to) => changed.push({ from, to }));
  if (!changed[0]) return null;
  const cursor = newSelection.main.head;
  const { from: start, to: end } = windowAround(newDoc, cursor);
  const text = newDoc.sliceString(start, end);
  const inWindow = (position: number): number => Math.min(Math.max(position, start), end) - start;
  const [from, to] = [inWindow(changed[0].from), inWindow(changed[0].to)];
  return { window: { text, start }, cursor: inWindow(cursor), change: { from, to, inserted: text.slice(from, to) } };
}

/** As much text as a plugin gets to see. It never begins or ends inside a character. */
export function windowAround(doc: Text, cursor: number): { from: number; to: number } {
  const end = Math.min(doc.length, Math.max(0, cursor - WINDOW / 2) + WINDOW);
  const start = Math.max(0, end - WINDOW);
  const { from, to } = characterAt(doc, start);
  return { from: start === from ? start : to, to: characterAt(doc, end).from };
}

function characterAt(doc: Text, position: number): { from: number; to: number } {
  if (position === 0 || position === doc.length) return { from: position, to: position };
  const start = Math.max(0, position - LONGEST_CHARACTER);
  const text = doc.sliceString(start, position + LONGEST_CHARACTER);
  const { index, segment } = characters.segment(text).containing(position - start)!;
  return { from: start + index, to: start + index + segment.length };
}
