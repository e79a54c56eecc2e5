/*
 * Shows a formatting toolbar above selected text that can be edited. A state field derives the
 * tooltip from the state after each transaction, and CodeMirror mounts a `Bubble` for it. Clicks
 * run commands on the view, and the changes they make come back through `update`, which marks the
 * active formats anew. The highlight control may be mounted from outside; the bubble then also
 * owns its teardown.
 */
import { searchPanelOpen } from '@codemirror/search';
import { type EditorState, type Extension, StateField } from '@codemirror/state';
import { type EditorView, keymap, showTooltip, type Tooltip, type TooltipView } from '@codemirror/view';
import { sameValue } from '@corvelane/protocol';
import { lineIcon } from '../blocks/line-icon.ts';
import { activeFormats, removeHighlight, runCommand, setHighlight } from '../commands/commands.ts';
import { moveInToolbar } from '../controls/toolbar-keys.ts';
import type { EditorContext, Teardown } from '../options.ts';
import { BUBBLE_BUTTONS } from './bubble-buttons.ts';

type MountHighlight = EditorContext['mountBubbleHighlight'];

/** Whether the selection is the match that the search is at. */
const isMatch = StateField.define<boolean>({
  create: () => false,
  update: (before, transaction) => {
    // Without a new selection the last answer stands, so an effect alone does not bring the bubble
    // back over a match.
    if (!transaction.selection) return before;
    // This has to come first: user events match by prefix, so `select.search.matches` would also
    // pass as `select.search` below.
    if (transaction.isUserEvent('select.search.matches')) return false;
    return transaction.isUserEvent('select.search') || transaction.isUserEvent('input.replace');
  },
});

/** A toolbar above the selected text. Alt+F10 leads into it, as into the bar of a table. */
export function selectionBubble({ mountBubbleHighlight }: Pick<EditorContext, 'mountBubbleHighlight'>): Extension {
  // Tooltips share this one function, by which CodeMirror recognises a bubble that it can keep and
  // move when the selection starts elsewhere.
  const create = (view: EditorView): TooltipView => new Bubble(view, mountBubbleHighlight);
  const tooltipFor = (state: EditorState): Tooltip | null => {
    const { main } = state.selection;
    // Over a match in the first lines it would hide the buttons that replace it.
    const isCovering = state.field(isMatch) && searchPanelOpen(state);
    return main.empty || state.readOnly || isCovering ? null : { pos: main.from, above: true, create };
  };

  const tooltip = StateField.define<Tooltip | null>({
    create: tooltipFor,
    update: (_before, { state }) => tooltipFor(state),
    // Only the start counts: a selection that grows from 5–8 to 5–12 keeps the old tooltip value,
    // and the bubble hears of the change through `update`.
    compare: (a, b) => a === b || (a !== null && a.pos === b?.pos),
    provide: (field) => showTooltip.from(field),
  });
  const focusBubble = ({ dom }: EditorView): boolean => {
    const button = dom.querySelector<HTMLElement>('.cvl-bubble button');
    button?.focus();
    // False, when no bubble is there, passes the key on to other bindings.
    return button !== null;
  };
  return [isMatch, tooltip, keymap.of([{ key: 'Alt-F10', run: focusBubble }])];
}

class Bubble implements TooltipView {
  readonly dom = document.createElement('div');
  readonly offset = { x: 0, y: 6 };
  readonly #view: EditorView;
  readonly #mountHighlight: MountHighlight;
  readonly #buttons = new Map<string, HTMLButtonElement>();
  readonly #highlight = document.createElement('div');
  #active: ReadonlySet<string> = new Set();
  #unmount: Teardown | undefined;

  constructor(view: EditorView, mountHighlight: MountHighlight) {
    this.#view = view;
    this.#mountHighlight = mountHighlight;
    this.dom.className = 'cvl-bubble cvl-floating-bar';
    this.dom.role = 'toolbar';
    this.dom.ariaLabel = 'Format selection';
    // A press would otherwise take the focus from the editor, and the selection that the buttons
    // work on with it.
    this.dom.addEventListener('mousedown', (event) => event.preventDefault());
    this.dom.addEventListener('keydown', (event) => {
      if (event.key === 'Escape') view.focus();
      else moveInToolbar(this.dom, event);
    });
    for (const buttons of BUBBLE_BUTTONS) {
      const group = document.createElement('div');
      group.role = 'group';
      group.append(...buttons.map(({ key, title, face }) => this.#part(key, title, face)));
      this.dom.append(group);
    }
    this.#showActive();
  }

  update({ docChanged, selectionSet }: { docChanged: boolean; selectionSet: boolean }): void {
    if (docChanged || selectionSet) this.#showActive();
  }

  destroy(): void {
    this.#unmount?.();
  }

  /**
   * With a mount function, the highlight button gives its place to an element for that function to
   * fill. It gets no entry in `#buttons`, so `#showActive` leaves its look to the mounted control.
   */
  #part(key: string, title: string, face: string): HTMLElement {
    if (key === 'highlight' && this.#mountHighlight) {
      this.#highlight.className = 'contents';
      return this.#highlight;
    }
    const button = document.createElement('button');
    button.type = 'button';
    button.className = 'cvl-button';
    button.dataset['variant'] = 'ghost';
    button.dataset['size'] = 'icon-xs';
    button.title = title;
    if (face.startsWith('<')) {
      button.ariaLabel = title;
      button.append(lineIcon(face, 14));
    } else button.append(face);
    // A click also comes from Enter or Space, which a button reached by Alt+F10 needs.
    button.addEventListener('click', () => runCommand(this.#view, key));
    this.#buttons.set(key, button);
    return button;
  }

  #showActive(): void {
    const view = this.#view;
    const active = activeFormats(view.state);
    for (const [key, button] of this.#buttons) {
      button.classList.toggle('cvl-active', active.has(key));
      button.ariaPressed = String(active.has(key));
    }
    const highlights = (formats: ReadonlySet<string>): string[] =>
      [...formats].filter((key) => key.startsWith('highlight'));
    // The mounted control depends on the highlight formats alone. Going from bold to bold and
    // italic leaves it as it is, while a new highlight tears it down and mounts it again. The
    // first run has no teardown yet and so gets past this.
    if (this.#unmount && sameValue(highlights(active), highlights(this.#active))) return;
    this.#active = active;
    this.#unmount?.();
    this.#unmount = this.#mountHighlight?.(this.#highlight, {
      active,
      set: (color) => void setHighlight(view, color),
      remove: () => void removeHighlight(view),
    });
  }
}
