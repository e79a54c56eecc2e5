import { Component, input } from '@angular/core';
import { IconToggle } from '../../../ui/controls/button.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import type { BlockEditContent } from '../options.ts';

@Component({
  selector: 'cvl-block-edit-button',
  imports: [Icon, IconToggle, Tooltip],
  template: `
    <button cvlIconToggle cvlTooltip="Edit this block" (mousedown)="$event.preventDefault()" (click)="content().edit()">
      <cvl-icon name="lucideCode" size="14" />
    </button>
  `,
})
export class BlockEditButton {
  readonly content = input.required<BlockEditContent>();
}
