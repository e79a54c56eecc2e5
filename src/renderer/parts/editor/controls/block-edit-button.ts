/*
 * Draws one small icon button that calls `edit` on the content it is given; cancelling its
 * mousedown keeps a click from moving the focus to the button.
 */
import { Component, input } from '@angular/core';
import { IconButton } from '../../../ui/controls/icon-button.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import type { BlockEditContent } from '../options.ts';

@Component({
  selector: 'cvl-block-edit-button',
  imports: [IconButton, Tooltip],
  template: `
    <button
      cvlIconButton="lucideCode"
      small
      cvlTooltip="Edit this block"
      (mousedown)="$event.preventDefault()"
      (click)="content().edit()"
    ></button>
  `,
})
export class BlockEditButton {
  readonly content = input.required<BlockEditContent>();
}
