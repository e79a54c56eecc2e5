import { EditorView, WidgetType } from '@codemirror/view';
import { isKey } from '../links/follow-events.ts';
import type { EditorOptions } from '../options.ts';

const isMainButton = ({ button }: MouseEvent): boolean => button === 0;

export class RuleWidget extends WidgetType {
  override eq(): boolean {
    return true;
  }

  override toDOM(): HTMLElement {
    const rule = document.createElement('hr');
    rule.className = 'cvl-hr';
    return rule;
  }
}

export class CheckboxWidget extends WidgetType {
  readonly #checked: boolean;

  constructor(checked: boolean) {
    super();
    this.#checked = checked;
  }

  override eq(other: CheckboxWidget): boolean {
    return other.#checked === this.#checked;
  }

  override toDOM(view: EditorView): HTMLElement {
    const box = document.createElement('input');
    box.type = 'checkbox';
    box.className = 'cvl-checkbox cvl-task-checkbox';
    box.checked = this.#checked;
    box.tabIndex = -1;
    box.setAttribute('aria-label', this.#checked ? 'Done' : 'To do');
    // The press does it, so that the cursor stays where it is; the click after it would only turn the box.
    box.addEventListener('mousedown', (event) => {
      event.preventDefault();
      if (isMainButton(event)) this.#toggle(view, view.posAtDOM(box));
    });
    box.addEventListener('click', (event) => event.preventDefault());
    return box;
  }

  override ignoreEvent(): boolean {
    return false;
  }

  #toggle(view: EditorView, from: number): void {
    if (view.state.readOnly) return;
    const insert = this.#checked ? '[ ]' : '[x]';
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
      view.dispatch({ selection: { anchor: view.posAtDOM(link) + 2 } });
      view.focus();
    });
    return link;
  }

  override ignoreEvent(event: Event): boolean {
    return isKey(event);
  }
}
