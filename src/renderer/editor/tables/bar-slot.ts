/*
 * Holds the element into which a table's bar is mounted from outside, and remembers the state it
 * was mounted with. A new state tears the old bar down before the next is mounted.
 */
import { type EditorView, logException } from '@codemirror/view';
import { sameValue } from '@corvelane/protocol';
import type { EditorContext, TableBarActions, TableBarState, Teardown } from '../options.ts';

/** Where a table's bar shows. It is drawn anew whenever it would look different. */
export class BarSlot {
  readonly dom = document.createElement('div');
  readonly #view: EditorView;
  readonly #mount: NonNullable<EditorContext['mountTableBar']>;
  readonly #actions: TableBarActions;
  #state: TableBarState | undefined;
  #unmount: Teardown | undefined;

  constructor(view: EditorView, mount: NonNullable<EditorContext['mountTableBar']>, actions: TableBarActions) {
    this.dom.className = 'cvl-table-bar';
    this.#view = view;
    this.#mount = mount;
    this.#actions = actions;
  }

  show(state: TableBarState): void {
    // A bar that has the focus is left alone, since a redraw would remove the button in use.
    if (this.dom.contains(document.activeElement) || sameValue(state, this.#state)) return;
    this.destroy();
    // Set before mounting, so a mount that throws is not tried again for an equal state.
    this.#state = state;
    try {
      this.#unmount = this.#mount(this.dom, { state, actions: this.#actions });
    } catch (error) {
      logException(this.#view.state, error, 'table bar mount');
    }
  }

  destroy(): void {
    this.#unmount?.();
    this.#unmount = undefined;
    // Forgetting the state lets a later show mount again, even with the same values.
    this.#state = undefined;
    this.dom.replaceChildren();
  }
}
