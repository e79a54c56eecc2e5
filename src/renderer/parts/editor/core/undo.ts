import { history, historyKeymap, redo, undo } from '@codemirror/commands';
import { type Extension, Facet, Transaction } from '@codemirror/state';
import { type Command, keymap, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import type * as Y from 'yjs';

/** Set while the text is shared: then only what was typed in this editor may be taken back. */
const sharedHistory = Facet.define<Y.UndoManager, Y.UndoManager | undefined>({ combine: ([manager]) => manager });

const step =
  (direction: 'undo' | 'redo', ownHistory: Command): Command =>
  (view) => {
    if (view.state.readOnly) return false;
    const shared = view.state.facet(sharedHistory);
    return shared ? shared[direction]() !== null : ownHistory(view);
  };

export const editorUndo = step('undo', undo);
export const editorRedo = step('redo', redo);

export const ownUndo: Extension = [history(), keymap.of(historyKeymap)];

/**
 * The shared history joins whatever follows within half a second, so that a paragraph typed in one go would go in one
 * step. A new line, a move of the cursor and another kind of edit begin a step of their own.
 */
const stepBoundaries = (manager: Y.UndoManager) =>
  ViewPlugin.define(() => {
    let last = { kind: '', head: -1 };
    return {
      update({ transactions, changes, docChanged, state }: ViewUpdate) {
        const own = transactions.find((transaction) => transaction.docChanged);
        if (!docChanged || !own) return;
        const event = own.isUserEvent('delete') ? 'delete' : own.annotation(Transaction.userEvent);
        const moved = own.startState.selection.main.head !== last.head;
        let newLine = false;
        changes.iterChanges((_fromA, _toA, _fromB, _toB, inserted) => (newLine ||= inserted.lines > 1));
        const typed = event === 'input' || event === 'input.type'; // the one is a new line
        const kind = typed ? 'typing' : (event ?? '');
        if (!kind || kind !== last.kind || moved || newLine) manager.stopCapturing();
        last = { kind, head: state.selection.main.head };
      },
    };
  });

/** Stands before what passes the edits on to the shared text. */
export const sharedUndo = (manager: Y.UndoManager): Extension => [
  sharedHistory.of(manager),
  stepBoundaries(manager),
  keymap.of([
    { key: 'Mod-z', run: editorUndo, preventDefault: true },
    { key: 'Mod-y', mac: 'Mod-Shift-z', run: editorRedo, preventDefault: true },
    { key: 'Mod-Shift-z', run: editorRedo, preventDefault: true },
  ]),
];
