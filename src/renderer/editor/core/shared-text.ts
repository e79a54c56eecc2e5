import type { Extension, Text } from '@codemirror/state';
import type { Awareness } from 'y-protocols/awareness';
import { yCollab } from 'y-codemirror.next';
import * as Y from 'yjs';
import type { Teardown } from '../options.ts';
import { windowsLineEndings } from './line-endings.ts';
import { sharedUndo } from './undo.ts';

/** Keeps the editor and a shared text the same. */
export function sharedText(ytext: Y.Text, awareness?: Awareness): { extension: Extension; destroy: Teardown } {
  // The binding names its own edits as the only ones to take back, once it is in place.
  const undoManager = new Y.UndoManager(ytext, { trackedOrigins: new Set() });
  return {
    extension: [
      sharedUndo(undoManager),
      yCollab(ytext, awareness ?? null, { undoManager }),
      windowsLineEndings(ytext.toString()),
    ],
    destroy: () => undoManager.destroy(),
  };
}

/** The one change that turns a document into a text, as small as a common start and end allow. */
export function changeTo(doc: Text, text: string): { from: number; to: number; insert: string } | null {
  const before = doc.toString();
  if (before === text) return null;
  const shorter = Math.min(before.length, text.length);
  let start = 0;
  while (start < shorter && before.charCodeAt(start) === text.charCodeAt(start)) start++;
  let end = 0;
  while (end < shorter - start && before.charCodeAt(before.length - 1 - end) === text.charCodeAt(text.length - 1 - end))
    end++;
  return { from: start, to: before.length - end, insert: text.slice(start, text.length - end) };
}
