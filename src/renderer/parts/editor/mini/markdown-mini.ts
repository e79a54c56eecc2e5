import {
  afterNextRender,
  ApplicationRef,
  Component,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  Injector,
  input,
  output,
  untracked,
  viewChild,
} from '@angular/core';
import { editorControls } from '../controls/editor-controls.ts';
import { createEditor } from '../create-editor.ts';
import type { EditorHandle } from '../options.ts';

/** A Markdown text as the value of a form. */
@Component({
  selector: 'cvl-markdown-mini',
  host: { class: 'cvl-markdown-mini' },
  template: '<div #mount></div>',
})
export class MarkdownMiniComponent {
  readonly value = input('');
  /** Read once. */
  readonly placeholder = input('');
  readonly valueChange = output<string>();

  private readonly mount = viewChild.required<ElementRef<HTMLElement>>('mount');
  #editor: EditorHandle | null = null;
  #emitted: string | null = null;
  #applying = false;

  constructor() {
    const controls = editorControls(inject(ApplicationRef), inject(Injector));
    afterNextRender(() => {
      this.#editor = createEditor({
        ...controls,
        parent: this.mount().nativeElement,
        initialText: this.value(),
        placeholder: this.placeholder(),
        scrollPastEnd: false,
        inForm: true,
        onChange: (text) => this.#changed(text),
      });
    });
    effect(() => {
      const value = this.value();
      untracked(() => this.#apply(value));
    });
    inject(DestroyRef).onDestroy(() => this.#editor?.destroy());
  }

  #changed(text: string): void {
    if (this.#applying) return;
    this.#emitted = text;
    this.valueChange.emit(text);
  }

  /** The form's own echo of what was typed would move the cursor. */
  #apply(value: string): void {
    const view = this.#editor?.view;
    if (!view || value === this.#emitted || value === view.state.doc.toString()) return;
    this.#emitted = null;
    this.#applying = true;
    try {
      view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: value } });
    } finally {
      this.#applying = false;
    }
  }
}
