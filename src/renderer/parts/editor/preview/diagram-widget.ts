/*
 * Stands in for a diagram's source text with a drawing. The element is returned at once with a
 * line of waiting text; the renderer fills the inner container after it has loaded, while the edit
 * slot goes on the outer element. Both leave a teardown in one list per element, which is run
 * through when the element is destroyed.
 */
import { type EditorView, WidgetType } from '@codemirror/view';
import { mountBlockEditSlot } from '../controls/block-edit-slot.ts';
import type { BlockEditContent, Mount, Teardown } from '../options.ts';
import { loadRenderer, renderDiagram } from './diagram-renderer.ts';

/**
 * Kept by element, not on the widget: CodeMirror may keep an element for an equal widget that did
 * not create it, and then calls destroy on that one.
 */
const teardowns = new WeakMap<HTMLElement, Teardown[]>();

export class DiagramWidget extends WidgetType {
  readonly #source: string;
  /** Missing where nothing can be edited. */
  readonly #mountEdit: Mount<BlockEditContent> | undefined;
  readonly #edit: (view: EditorView, position: number) => void;

  constructor(
    source: string,
    mountEdit: Mount<BlockEditContent> | undefined,
    edit: (view: EditorView, position: number) => void,
  ) {
    super();
    this.#source = source;
    this.#mountEdit = mountEdit;
    this.#edit = edit;
  }

  override eq(other: DiagramWidget): boolean {
    return other.#source === this.#source && Boolean(other.#mountEdit) === Boolean(this.#mountEdit);
  }

  override toDOM(view: EditorView): HTMLElement {
    const element = document.createElement('div');
    element.className = 'cvl-mermaid';
    const container = document.createElement('div');
    element.append(container);
    container.addEventListener('mousedown', (event) => event.preventDefault());
    const ends: Teardown[] = [];
    teardowns.set(element, ends);

    container.textContent = 'Rendering diagram…';
    // Never at once: until the element is in the page, it has no colours.
    void loadRenderer().then((renderer) => {
      // The list is the one already in the map, so a teardown that comes this late is still found
      // by destroy.
      if (element.isConnected) ends.push(renderDiagram(renderer, container, this.#source, () => view.requestMeasure()));
    });
    if (this.#mountEdit) {
      ends.push(mountBlockEditSlot(element, this.#mountEdit, () => this.#edit(view, view.posAtDOM(element))));
    }
    return element;
  }

  override destroy(element: HTMLElement): void {
    for (const end of teardowns.get(element) ?? []) end();
  }
}
