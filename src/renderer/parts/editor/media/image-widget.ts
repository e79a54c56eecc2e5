import { type EditorView, WidgetType } from '@codemirror/view';
import type { Teardown } from '../options.ts';
import { element } from './element.ts';
import { imageControls } from './image-controls.ts';
import { notAnImage } from './image-state.ts';
import { keepPlace } from './keep-place.ts';
import { watchSize } from './measure.ts';
import { pictureSize, rememberPictureSize } from './picture-sizes.ts';
import { imageAt } from './selected-image.ts';
import { isOwnEvent } from './widget-events.ts';

interface Picture {
  /** What it is loaded from. */
  readonly address: string;
  readonly alt: string;
  readonly hasCaption: boolean;
  readonly width: number | undefined;
  readonly selected: boolean;
  readonly readOnly: boolean;
  /** It may turn out to be no picture; what it leads to is then shown as a link. */
  readonly probe: boolean;
}

const CONTENT = ['address', 'alt', 'hasCaption', 'readOnly', 'probe'] as const;
const WAITING = 'cvl-image-waiting';
const SELECTED = 'cvl-image-selected';
/** Only a guess for pictures out of sight, so the usual width of a page will do. */
const COLUMN = 700;
const CAPTION_HEIGHT = 26;

const watches = new WeakMap<HTMLElement, Teardown>();

export class ImageWidget extends WidgetType {
  readonly #picture: Picture;

  constructor(picture: Picture) {
    super();
    this.#picture = picture;
  }

  override eq(widget: ImageWidget): boolean {
    const { selected, width } = widget.#picture;
    return this.#hasSameContent(widget) && selected === this.#picture.selected && width === this.#picture.width;
  }

  override get estimatedHeight(): number {
    const { address, hasCaption, width } = this.#picture;
    const size = pictureSize(address);
    if (!size) return -1;
    return (size.height / size.width) * Math.min(width ?? size.width, COLUMN) + (hasCaption ? CAPTION_HEIGHT : 0);
  }

  override toDOM(view: EditorView): HTMLElement {
    const { address, alt, hasCaption, readOnly } = this.#picture;
    const picture = document.createElement('img');
    const box = element('span', 'cvl-image', element('span', 'cvl-image-frame', picture));
    if (hasCaption) box.append(element('span', 'cvl-image-caption', alt));
    picture.loading = 'lazy';
    picture.alt = alt;
    picture.draggable = false;
    this.#load(view, box, picture);
    picture.src = address;
    if (!readOnly) box.addEventListener('mousedown', (event) => select(view, box, event));
    this.#dress(view, box);
    watches.set(box, watchSize(view, box));
    return box;
  }

  /** So that a picture does not load anew when it is selected or resized. */
  override updateDOM(box: HTMLElement, view: EditorView, before: ImageWidget): boolean {
    if (!this.#hasSameContent(before)) return false;
    this.#dress(view, box);
    return true;
  }

  override destroy(box: HTMLElement): void {
    watches.get(box)?.();
  }

  override ignoreEvent(event: Event): boolean {
    return isOwnEvent(event);
  }

  #hasSameContent(widget: ImageWidget): boolean {
    return CONTENT.every((key) => widget.#picture[key] === this.#picture[key]);
  }

  /** A picture of known size has its place at once; any other shows when it is complete, and takes it in one step. */
  #load(view: EditorView, box: HTMLElement, picture: HTMLImageElement): void {
    const { address, alt, probe } = this.#picture;
    const known = pictureSize(address);
    if (known) Object.assign(picture, known);
    else box.classList.add(WAITING);

    picture.addEventListener('load', () => {
      const { naturalWidth: width, naturalHeight: height } = picture;
      keepPlace(box, () => {
        if (width && height) Object.assign(picture, { width, height });
        box.classList.remove(WAITING);
      });
      if (width && height) rememberPictureSize(address, { width, height });
      view.requestMeasure();
    });
    picture.addEventListener('error', () => {
      if (!box.isConnected) return;
      keepPlace(box, () => {
        if (probe) {
          view.dispatch({ effects: notAnImage.of(address) });
          return;
        }
        box.classList.remove(WAITING);
        box.classList.add('cvl-image-missing');
        box.textContent = `Missing image: ${alt || address}`;
        showControls(view, box);
      });
      view.requestMeasure();
    });
  }

  #dress(view: EditorView, box: HTMLElement): void {
    const { selected, width } = this.#picture;
    const picture = box.querySelector('img');
    if (picture) picture.style.width = width === undefined ? '' : `${width}px`;
    box.classList.toggle(SELECTED, selected);
    showControls(view, box);
  }
}

/** Leaves those alone that are there already: one of them may have the focus. */
function showControls(view: EditorView, box: HTMLElement): void {
  const shown = box.querySelectorAll('button, [role=slider]');
  const selected = box.classList.contains(SELECTED);
  if (selected === shown.length > 0) return;
  if (selected) (box.querySelector('.cvl-image-frame') ?? box).append(...imageControls(view, box));
  else for (const control of shown) control.remove();
}

/** Selects the picture's source, so that keys, copying and dragging treat it as the thing that it looks like. */
function select(view: EditorView, box: HTMLElement, event: MouseEvent): void {
  if (event.button !== 0) return;
  event.preventDefault();
  const image = imageAt(view.state, view.posAtDOM(box));
  if (image) view.dispatch({ selection: { anchor: image.from, head: image.to }, userEvent: 'select.pointer' });
  view.focus();
}
