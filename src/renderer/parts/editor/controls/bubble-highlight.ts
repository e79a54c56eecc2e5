import { Component, input } from '@angular/core';
import { IconToggle } from '../../../ui/controls/button.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { MENU } from '../../../ui/overlays/menu.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import type { HighlightControlContent } from '../options.ts';
import { HighlightMenu } from './highlight-menu.ts';

/** The bubble's button for highlighting, with its colours. */
@Component({
  selector: 'cvl-bubble-highlight',
  imports: [HighlightMenu, Icon, IconToggle, MENU, Tooltip],
  host: { class: 'contents' },
  template: `
    <button
      cvlIconToggle
      cvlTooltip="Highlight"
      [class.cvl-active]="isActive()"
      [attr.aria-pressed]="isActive()"
      [cvlMenuTrigger]="colours.menu()"
      (mousedown)="$event.preventDefault()"
    >
      <cvl-icon name="lucideHighlighter" size="14" />
    </button>
    <cvl-highlight-menu
      #colours
      [active]="content().active"
      (picked)="content().set($event)"
      (removed)="content().remove()"
    />
  `,
})
export class BubbleHighlight {
  readonly content = input.required<HighlightControlContent>();

  protected isActive(): boolean {
    return this.content().active.has('highlight');
  }
}
