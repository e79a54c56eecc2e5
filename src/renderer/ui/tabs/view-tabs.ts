/*
 * Draws a small row of tabs from a list, using the cvlTabs directives without panels, so the owner
 * shows the chosen view itself. A choice leaves as valueChange, and the selection follows once the
 * owner sets the value.
 */
import { Component, input, output } from '@angular/core';
import { Icon } from '../icons/icon.ts';
import { TABS } from './tabs.ts';
import { Tooltip } from '../overlays/tooltip.ts';

export interface ViewTab {
  /**
   * Must be unique in the list, which is tracked by it and builds the element ids from it.
   */
  value: string;
  label: string;
  icon?: string;
  tooltip?: string;
}

/** A compact switch between a few views of one panel or dialog. */
@Component({
  selector: 'cvl-view-tabs',
  imports: [Icon, TABS, Tooltip],
  host: { class: 'inline-block', '[attr.aria-label]': 'null' },
  template: `
    <div cvlTabs [value]="value()" (valueChange)="valueChange.emit($event)">
      <div cvlTabList variant="small" [attr.aria-label]="ariaLabel()">
        @for (tab of tabs(); track tab.value) {
          <button [cvlTab]="tab.value" [cvlTooltip]="tab.tooltip ?? ''" (mousedown)="$event.preventDefault()">
            @if (tab.icon) {
              <cvl-icon [name]="tab.icon" size="12" />
            }
            {{ tab.label }}
          </button>
        }
      </div>
    </div>
  `,
})
export class ViewTabsComponent {
  readonly tabs = input.required<readonly ViewTab[]>();
  readonly value = input.required<string>();
  /**
   * Names the inner tablist; the host removes the attribute from itself.
   */
  readonly ariaLabel = input.required<string>();
  readonly valueChange = output<string>();
}
