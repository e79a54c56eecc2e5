/*
 * Builds the controls in a selected picture's box and carries their actions into the document.
 * Each action finds the image anew from the box's position, since edits may have moved it. A drag
 * only restyles the picture while it lasts and writes the width on release; an arrow key does both
 * at each press. Both end in writeWidth, which changes the source and selects it again.
 */
import type { EditorView } from '@codemirror/view';
import { lucideCodeXml } from '@ng-icons/lucide';
import { element } from './element.ts';
import { showImageSource } from './image-state.ts';
import { withImageWidth } from './picture-syntax.ts';
import { imageAt } from './selected-image.ts';

const NARROWEST = 80;
const KEY_STEP = 10;
const WIDER: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 };

/** What a selected picture offers: a button that shows its source, and a handle that changes its width. */
export function imageControls(view: EditorView, box: HTMLElement): readonly HTMLElement[] {
  const picture = box.querySelector('img');
  // A box that shows only the message for a missing image has no img, and so gets no handle.
  const controls = [editButton(view, box), ...(picture ? [resizeHandle(view, box, picture)] : [])];
  for (const control of controls) {
    control.addEventListener('keydown', (event) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      event.stopPropagation();
      view.focus();
    });
  }
  return controls;
}

function editButton(view: EditorView, box: HTMLElement): HTMLElement {
  const button = element('button', 'cvl-image-edit');
  button.type = 'button';
  button.title = 'Edit as markdown';
  button.setAttribute('aria-label', button.title);
  button.innerHTML = lucideCodeXml;
  // The press must not reach the box, whose own mousedown handler would select the picture.
  button.addEventListener('mousedown', stop);
  button.addEventListener('click', (event) => {
    stop(event);
    const image = imageAt(view.state, view.posAtDOM(box));
    // The cursor goes to the start of the source, since imageSource drops its range once the
    // selection no longer touches it.
    if (image) view.dispatch({ selection: { anchor: image.from }, effects: showImageSource.of(image) });
    view.focus();
  });
  return button;
}

function resizeHandle(view: EditorView, box: HTMLElement, picture: HTMLImageElement): HTMLElement {
  const handle = element('span', 'cvl-image-handle');
  handle.title = 'Drag to resize';
  handle.tabIndex = 0;
  handle.role = 'slider';
  // Measured at each use, as the editor may have changed its width. A content width of 600 gives
  // 584; the outer max keeps the upper bound from falling below 80.
  const widest = (): number => Math.max(NARROWEST, view.contentDOM.clientWidth - 16);
  const clamped = (width: number): number => Math.round(Math.min(Math.max(width, NARROWEST), widest()));
  const tell = (width: number): void => {
    handle.ariaLabel = 'Width of the picture';
    handle.ariaValueMin = `${NARROWEST}`;
    handle.ariaValueMax = `${widest()}`;
    handle.ariaValueNow = `${width}`;
  };
  const show = (width: number): void => {
    picture.style.width = `${width}px`;
    tell(width);
  };
  tell(clamped(picture.offsetWidth));

  handle.addEventListener('mousedown', stop);
  handle.addEventListener('pointerdown', (press) => {
    if (press.button !== 0) return;
    stop(press);
    handle.setPointerCapture(press.pointerId);
    const startWidth = picture.offsetWidth;
    // Stays undefined until the pointer moves sideways, so a plain click on the handle writes
    // nothing.
    let width: number | undefined;
    const move = ({ clientX }: PointerEvent): void => {
      if (width === undefined && clientX === press.clientX) return;
      width = clamped(startWidth + clientX - press.clientX);
      show(width);
    };
    const release = (): void => {
      for (const end of ENDS) handle.removeEventListener(end, release);
      handle.removeEventListener('pointermove', move);
      if (width !== undefined) writeWidth(view, box, width);
    };
    handle.addEventListener('pointermove', move);
    for (const end of ENDS) handle.addEventListener(end, release);
  });
  handle.addEventListener('keydown', (event) => {
    const direction = WIDER[event.key];
    if (!direction) return;
    stop(event);
    const width = clamped(picture.offsetWidth + direction * KEY_STEP);
    show(width);
    writeWidth(view, box, width);
  });
  return handle;
}

const ENDS = ['pointerup', 'pointercancel'] as const;

/** The picture stays selected. */
function writeWidth(view: EditorView, box: HTMLElement, width: number): void {
  const image = imageAt(view.state, view.posAtDOM(box));
  // A width that the source already has makes no transaction, so holding a key at the limit adds
  // nothing to the undo history.
  if (!image || view.state.readOnly || image.width === width) return;
  const changes = view.state.changes(withImageWidth(image, width));
  // The selection counts in the new document: if the width adds 4 characters to a source at 10 to
  // 30, it runs from 10 to 34.
  view.dispatch({
    changes,
    selection: { anchor: image.from, head: changes.mapPos(image.to, 1) },
    userEvent: 'input.format',
  });
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}
