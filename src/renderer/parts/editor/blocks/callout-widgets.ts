import { type EditorView, WidgetType } from '@codemirror/view';
import { isInBlockEditSlot, mountBlockEditSlot } from '../controls/block-edit-slot.ts';
import type { BlockEditContent, Mount, Teardown } from '../options.ts';
import { calloutAround } from './callout-hover.ts';
import { lineIcon } from './line-icon.ts';

/** Stands for the type, and names it where the callout has no title of its own. */
export class CalloutIconWidget extends WidgetType {
  readonly #icon: string;
  readonly #title: string;

  constructor(icon: string, title: string) {
    super();
    this.#icon = icon;
    this.#title = title;
  }

  override eq(other: CalloutIconWidget): boolean {
    return other.#icon === this.#icon && other.#title === this.#title;
  }

  override toDOM(): HTMLElement {
    const element = document.createElement('span');
    const icon = lineIcon(this.#icon, 16);
    icon.classList.add('cvl-callout-icon');
    icon.firstElementChild!.classList.add('cvl-callout-svg');
    element.append(icon, this.#title);
    return element;
  }

  override ignoreEvent(): boolean {
    return false;
  }
}

const teardowns = new WeakMap<HTMLElement, Teardown>();

/** The button that shows a callout's source. */
export class CalloutEditWidget extends WidgetType {
  readonly #mount: Mount<BlockEditContent>;

  constructor(mount: Mount<BlockEditContent>) {
    super();
    this.#mount = mount;
  }

  override eq(other: CalloutEditWidget): boolean {
    return other.#mount === this.#mount;
  }

  override toDOM(view: EditorView): HTMLElement {
    const element = document.createElement('span');
    const edit = (): void => {
      const callout = calloutAround(view.state, view.state.doc.lineAt(view.posAtDOM(element)).from);
      if (!callout) return;
      view.dispatch({ selection: { anchor: callout.from, head: callout.to } });
      view.focus();
    };
    teardowns.set(element, mountBlockEditSlot(element, this.#mount, edit));
    return element;
  }

  override destroy(element: HTMLElement): void {
    teardowns.get(element)?.();
  }

  override ignoreEvent(event: Event): boolean {
    return isInBlockEditSlot(event);
  }
}
