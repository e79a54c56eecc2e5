import { defaultKeymap, history, historyKeymap } from '@codemirror/commands';
import { Compartment, EditorState, type Extension, Prec } from '@codemirror/state';
import { EditorView, keymap, placeholder } from '@codemirror/view';
import { cursor } from '../../editor/core/cursor.ts';
import { textDirection } from '../../editor/core/text-direction.ts';
import { bringsFiles } from '../../../ui/behaviour/outside-files.ts';
import { mentionPills } from './mention-pills.ts';

interface ComposerEditorOptions {
  parent: HTMLElement;
  text: string;
  /** After every change of the text or the cursor. */
  onUpdate: (view: EditorView) => void;
  /** Sees a key before the editor does; true keeps it from the editor. */
  onKey: (event: KeyboardEvent) => boolean;
  /** Takes pasted files; true keeps the paste from the editor. */
  onPaste: (event: ClipboardEvent) => boolean;
}

interface ComposerLook {
  placeholder: string;
  disabled: boolean;
  /** How the list of names is told to assistive technology while it is open. */
  attributes: Readonly<Record<string, string>>;
}

export interface ComposerEditor {
  view: EditorView;
  look(look: ComposerLook): void;
  /** Undoing goes back no further than now. */
  forgetPast(): void;
}

/** A plain text that grows with what is written, up to a limit. */
export function composerEditor(options: ComposerEditorOptions): ComposerEditor {
  const look = new Compartment();
  const past = new Compartment();
  const view = new EditorView({
    parent: options.parent,
    state: EditorState.create({
      doc: options.text,
      selection: { anchor: options.text.length },
      extensions: [
        Prec.highest(
          EditorView.domEventHandlers({
            keydown: options.onKey,
            paste: options.onPaste,
            drop: bringsFiles, // the composer takes them, and nothing of them becomes text
          }),
        ),
        past.of(history()),
        keymap.of([...defaultKeymap, ...historyKeymap]),
        EditorView.lineWrapping,
        cursor,
        textDirection,
        plainLook,
        mentionPills,
        look.of([]),
        EditorView.updateListener.of((update) => {
          if (update.docChanged || update.selectionSet) options.onUpdate(update.view);
        }),
      ],
    }),
  });
  return {
    view,
    look: (next) => view.dispatch({ effects: look.reconfigure(lookOf(next)) }),
    forgetPast: () => {
      for (const steps of [[], history()]) view.dispatch({ effects: past.reconfigure(steps) });
    },
  };
}

/** Like the text around it. The editor's own styles are stronger than a stylesheet's. */
const plainLook = EditorView.theme({
  '&': { maxHeight: '16rem' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { font: 'inherit', overflow: 'auto' },
  '.cm-content': { padding: 0 },
  '.cm-line': { padding: 0 },
  '.cm-cursor': { borderLeft: '1.5px solid var(--cvl-caret)' },
  '.cm-placeholder': { color: 'var(--muted-foreground)' },
  '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
    background: 'color-mix(in oklab, var(--primary) 20%, transparent)',
  },
});

const lookOf = ({ placeholder: hint, disabled, attributes }: ComposerLook): Extension => [
  placeholder(hint),
  EditorView.editable.of(!disabled),
  EditorState.readOnly.of(disabled),
  EditorView.contentAttributes.of({ 'aria-label': 'Message', spellcheck: 'true', ...attributes }),
];
