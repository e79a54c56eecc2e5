import { type EditorView, WidgetType } from '@codemirror/view';
import { isKey, leadTo, type OpenLink } from './follow-events.ts';
import { drawText, isSameText, type StyledText } from './styled-text.ts';

export class LinkWidget extends WidgetType {
  readonly #label: readonly StyledText[];
  readonly #url: string;
  readonly #open: OpenLink;

  constructor(label: readonly StyledText[], url: string, open: OpenLink) {
    super();
    this.#label = label;
    this.#url = url;
    this.#open = open;
  }

  override eq(other: LinkWidget): boolean {
    return other.#url === this.#url && isSameText(other.#label, this.#label);
  }

  override toDOM(view: EditorView): HTMLElement {
    const link = document.createElement('a');
    link.className = 'cvl-link';
    link.append(...drawText(this.#label));
    leadTo(view, link, this.#url, this.#open, 1);
    return link;
  }

  override ignoreEvent(event: Event): boolean {
    return isKey(event);
  }
}
