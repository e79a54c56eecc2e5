import type { Extension, Text } from '@codemirror/state';
import { changeBetween, type TextChange } from '@corvelane/protocol/util/text-change';
import type { Awareness } from 'y-protocols/awareness';
import { yCollab } from 'y-codemirror.next';
import * as Y from 'yjs';
import type { Teardown } from '../options.ts';
import { windowsLineEndings } from './line-endings.ts';
import { manyChanges } from './many-changes.ts';
import { sharedUndo } from './undo.ts';

/** Keeps the editor and a shared text the same. */
export function sharedText(ytext: Y.Text, awareness?: Awareness): { extension: Extension; destroy: Teardown } {
  // The binding names its own edits as the only ones to take back, once it is in place.
  const undoManager = new Y.UndoManager(ytext, { trackedOrigins: new Set() });
  return {
    extension: [
      sharedUndo(undoManager),
      manyChanges,
      yCollab(ytext, awareness ?? null, { undoManager }),
      windowsLineEndings(ytext.toString()),
    ],
    destroy: () => undoManager.destroy(),
  };
}

/** The one change that turns a document into a text. */
export const changeTo = (doc: Text, text: string): TextChange | null => changeBetween(doc.toString(), text);
