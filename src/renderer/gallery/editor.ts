import {
  afterNextRender,
  ApplicationRef,
  Component,
  DestroyRef,
  type ElementRef,
  inject,
  Injector,
  signal,
  viewChild,
} from '@angular/core';
import { editorControls } from '../parts/editor/controls/editor-controls.ts';
import { createEditor } from '../parts/editor/create-editor.ts';
import type { EditorHandle } from '../parts/editor/options.ts';

const PAGE = `# Launch plan

Dusk goes on sale on **14 April**, with ==500 lamps== in [one shop](https://shop.example.com).

| Channel | Who | When | Cost |
| --- | --- | --- | ---: |
| Six reviewers | Priya | 7 April | €540 |
| Newsletter | Mara | 14 April | €0 |
| Design fair | Jonas | 21 April | €1,850 |

> [!warning] Europe first
> British plugs arrive on 4 May.

$$\\sum_{n=1}^{500} n$$
`;

@Component({
  selector: 'cvl-gallery-editor',
  template: `
    <div #page class="h-176 rounded-xl border bg-background"></div>
    <output class="text-muted-foreground">{{ copied() }}</output>
  `,
})
export class EditorSection {
  protected readonly copied = signal('');
  private readonly page = viewChild.required<ElementRef<HTMLElement>>('page');

  constructor() {
    const controls = editorControls(inject(ApplicationRef), inject(Injector));
    let editor: EditorHandle | undefined;
    afterNextRender(() => {
      editor = createEditor({
        ...controls,
        parent: this.page().nativeElement,
        initialText: PAGE,
        onCopyHeadingLink: (heading) => this.copied.set(heading),
      });
    });
    inject(DestroyRef).onDestroy(() => editor?.destroy());
  }
}
