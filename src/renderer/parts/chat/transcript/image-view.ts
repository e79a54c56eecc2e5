import { Component } from '@angular/core';
import { DIALOG, injectDialog } from '../../../ui/overlays/dialog.ts';

export interface ViewedImage {
  url: string;
  name: string;
}

/** An image of a message, as large as the window lets it be. */
@Component({
  selector: 'cvl-image-view-dialog',
  imports: [DIALOG],
  template: `
    <h2 cvlDialogTitle class="truncate pe-8" [title]="image.name">{{ image.name }}</h2>
    <img class="mx-auto max-h-[78vh] max-w-full object-contain" [src]="image.url" [alt]="image.name" />
  `,
})
export class ImageViewDialogComponent {
  protected readonly image = injectDialog<ViewedImage>().context;
}
