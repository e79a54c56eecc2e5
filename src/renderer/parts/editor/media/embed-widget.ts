import { type EditorView, logException, WidgetType } from '@codemirror/view';
import { Text } from '@codemirror/state';
import { frontmatterEnd } from '../core/frontmatter.ts';
import type { EditorContext, Teardown } from '../options.ts';
import { element } from './element.ts';
import { keepPlace } from './keep-place.ts';
import { watchSize } from './measure.ts';
import { isOwnEvent } from './widget-events.ts';

export type EmbedContext = Pick<EditorContext, 'resolveEmbed' | 'onWikiLinkClick' | 'mountNested' | 'mountCanvas'>;
export type EmbedKind = 'page' | 'canvas';

const CANVAS_HEIGHT = 400;

/** How high embedded pages were when last shown, so that they have their place before they are read. */
const heights = new Map<string, number>();
const teardowns = new WeakMap<HTMLElement, readonly Teardown[]>();

/** Another page or canvas, shown within this one. */
export class EmbedWidget extends WidgetType {
  readonly #target: string;
  readonly #kind: EmbedKind;
  readonly #context: EmbedContext;

  constructor(target: string, kind: EmbedKind, context: EmbedContext) {
    super();
    this.#target = target;
    this.#kind = kind;
    this.#context = context;
  }

  /**
   * Equal targets let the editor keep the box already drawn, so the page is not fetched and
   * mounted anew.
   */
  override eq(other: EmbedWidget): boolean {
    return other.#target === this.#target;
  }

  override get estimatedHeight(): number {
    // -1 tells the editor that the height is not known.
    return this.#kind === 'canvas' ? CANVAS_HEIGHT : (heights.get(this.#target) ?? -1);
  }

  override toDOM(view: EditorView): HTMLElement {
    const header = element('button', 'cvl-embed-header', this.#target);
    header.type = 'button';
    header.title = 'Open the page';
    // Keeps the press from taking the focus out of the editor.
    header.addEventListener('mousedown', (event) => event.preventDefault());
    header.addEventListener('click', () => this.#context.onWikiLinkClick?.(this.#target));
    const body = element('div', 'cvl-embed-body');
    const box = element('div', 'cvl-embed', header, body);
    box.dataset['embedKind'] = this.#kind;
    const content = this.#kind === 'canvas' ? this.#mountCanvas(view, body) : this.#showPage(view, box, body);
    teardowns.set(box, [watchSize(view, box), content]);
    return box;
  }

  override destroy(box: HTMLElement): void {
    for (const end of teardowns.get(box) ?? []) end();
  }

  override ignoreEvent(event: Event): boolean {
    return isOwnEvent(event);
  }

  /**
   * The target's name stands in when there is no mountCanvas, when it returns nothing or when it
   * throws. The empty teardown then lets destroy treat these cases like a mounted canvas.
   */
  #mountCanvas(view: EditorView, body: HTMLElement): Teardown {
    try {
      const unmount = this.#context.mountCanvas?.(body, this.#target);
      if (unmount) return unmount;
    } catch (error) {
      logException(view.state, error, 'canvas embed mount');
    }
    body.textContent = this.#target;
    return () => {};
  }

  #showPage(view: EditorView, box: HTMLElement, body: HTMLElement): Teardown {
    let unmount: Teardown | undefined;
    // Set by the teardown, so that a late answer does not mount an editor in a discarded box,
    // where nothing would unmount it.
    let ended = false;
    const show = (fill: () => void): void => {
      if (ended) return;
      // The reserved height goes in the same step in which the content comes, so keepPlace sees
      // one change.
      keepPlace(box, () => {
        box.style.minHeight = '';
        fill();
      });
      view.requestMeasure({ read: () => void heights.set(this.#target, box.offsetHeight) });
    };
    const showText = (text: string | null): void => {
      body.textContent = '';
      if (text !== null) unmount = this.#context.mountNested(body, stripFrontmatter(text));
      else {
        box.classList.add('cvl-embed-missing');
        body.textContent = 'This page does not exist yet.';
      }
    };

    body.textContent = '…';
    box.style.minHeight = `${heights.get(this.#target) ?? 0}px`;
    // Without resolveEmbed the placeholder stays.
    this.#context.resolveEmbed?.(this.#target).then(
      (text) => show(() => showText(text)),
      () => show(() => (body.textContent = 'Could not load the page.')),
    );
    return () => {
      ended = true;
      unmount?.();
    };
  }
}

export const stripFrontmatter = (text: string): string => {
  // Splitting at "\n" alone keeps the length of the text, so an offset in the Text is also one in
  // the string.
  const end = frontmatterEnd(Text.of(text.split('\n')));
  return end ? text.slice(end).replace(/^\n+/, '') : text;
};
