/*
 * Shows a button that opens the colour menu of `HighlightMenu`, and hands what is chosen there to
 * the `set` and `remove` callbacks of its content. The cancelled mousedown leaves the focus where
 * it was.
 */
import { Component, input } from '@angular/core';
import { IconButton } from '../../../ui/controls/icon-button.ts';
import { MENU } from '../../../ui/overlays/menu.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import type { HighlightControlContent } from '../options.ts';
import { HighlightMenu } from './highlight-menu.ts';

/** The bubble's button for highlighting, with its colours. */
@Component({
  selector: 'cvl-bubble-highlight',
  imports: [HighlightMenu, IconButton, MENU, Tooltip],
  host: { class: 'contents' },
  template: `
    <button
      cvlIconButton="lucideHighlighter"
      small
      cvlTooltip="Highlight"
      [class.cvl-active]="isActive()"
      [attr.aria-pressed]="isActive()"
      [cvlMenuTrigger]="colours.menu()"
      (mousedown)="$event.preventDefault()"
    ></button>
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

  /**
   * Asks for the plain `highlight` key, so the button is pressed whatever the colour; the menu
   * looks up the keys of single colours in the same set.
   */
  protected isActive(): boolean {
    return this.content().active.has('highlight');
  }
}
