/*
 * Draws three widgets that stand in for Markdown in the editor: a rule, a task's checkbox and a
 * wiki link. CodeMirror asks `eq` whether an element on the page can be kept for a new widget, and
 * `updateDOM` may adapt one that differs. No widget stores its position: the handlers ask the view
 * for it when they need it, because edits further up move the text.
 */
import { EditorView, WidgetType } from '@codemirror/view';
import { isKey } from '../links/follow-events.ts';
import type { EditorOptions } from '../options.ts';

const isMainButton = ({ button }: MouseEvent): boolean => button === 0;

export class RuleWidget extends WidgetType {
  /**
   * A rule has no data, so one can stand for another without a redraw.
   */
  override eq(): boolean {
    return true;
  }

  override toDOM(): HTMLElement {
    const rule = document.createElement('hr');
    rule.className = 'cvl-hr';
    return rule;
  }
}

/** The box of a task, which its text names. */
export class CheckboxWidget extends WidgetType {
  readonly #checked: boolean;
  readonly #task: string;

  constructor(checked: boolean, task: string) {
    super();
    this.#checked = checked;
    this.#task = task;
  }

  override eq(other: CheckboxWidget): boolean {
    return other.#checked === this.#checked && other.#task === this.#task;
  }

  override toDOM(view: EditorView): HTMLElement {
    const box = document.createElement('input');
    box.type = 'checkbox';
    box.className = 'cvl-checkbox cvl-task-checkbox';
    box.tabIndex = -1;
    // A new box and a kept one get their state and label from the same place.
    this.updateDOM(box);
    // The press does it, so that the cursor stays where it is; the click after it would only turn the box.
    box.addEventListener('mousedown', (event) => {
      event.preventDefault();
      if (isMainButton(event)) this.#toggle(view, box);
    });
    box.addEventListener('click', (event) => event.preventDefault());
    return box;
  }

  /** The box stays while its task is written. */
  override updateDOM(box: HTMLInputElement): boolean {
    box.checked = this.#checked;
    box.ariaLabel = this.#task || 'Task';
    return true;
  }

  override ignoreEvent(): boolean {
    return false;
  }

  /**
   * The box tells the current state, since `updateDOM` keeps it in step with the text. Both marks
   * are three characters long, so a box at 40 rewrites 40 to 43 and nothing after it moves.
   */
  #toggle(view: EditorView, box: HTMLInputElement): void {
    if (view.state.readOnly) return;
    const from = view.posAtDOM(box);
    const insert = box.checked ? '[ ]' : '[x]';
    view.dispatch({ changes: { from, to: from + insert.length, insert } });
  }
}

export class WikiLinkWidget extends WidgetType {
  readonly #target: string;
  readonly #label: string;
  readonly #follow: EditorOptions['onWikiLinkClick'];

  constructor(target: string, label: string, follow: EditorOptions['onWikiLinkClick']) {
    super();
    this.#target = target;
    this.#label = label;
    this.#follow = follow;
  }

  /**
   * The callback is not compared: a link that is kept goes on calling the one it was drawn with.
   */
  override eq(other: WikiLinkWidget): boolean {
    return other.#target === this.#target && other.#label === this.#label;
  }

  override toDOM(view: EditorView): HTMLElement {
    const link = document.createElement('a');
    link.className = 'cvl-wikilink';
    link.href = '#';
    link.dataset['target'] = this.#target;
    link.textContent = this.#label;
    // The cursor stays where it is.
    link.addEventListener('mousedown', (event) => isMainButton(event) && event.preventDefault());
    link.addEventListener('click', (event) => {
      event.preventDefault();
      this.#follow?.(this.#target);
    });
    link.addEventListener('contextmenu', (event) => {
      event.preventDefault();
      // A right click puts the cursor two characters past the link's position and focuses the
      // editor, instead of opening the browser's menu.
      view.dispatch({ selection: { anchor: view.posAtDOM(link) + 2 } });
      view.focus();
    });
    return link;
  }

  override ignoreEvent(event: Event): boolean {
    return isKey(event);
  }
}
