import { Component, computed, inject, input } from '@angular/core';
import { EditorSessionService } from '../../app/sessions/editor-session-service.ts';
import { HighlightMenu } from '../../parts/editor/controls/highlight-menu.ts';
import { moveInToolbar } from '../../parts/editor/controls/toolbar-keys.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { MENU } from '../../ui/overlays/menu.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { FocusBack } from './focus-back.ts';
import { FORMAT_BUTTONS } from './format-buttons.ts';
import { PageMenuComponent } from './page-menu.ts';
import { PluginToolbarItemsComponent } from './plugin-toolbar-items.ts';

/** The strip above a page's editor. Pressing its buttons leaves the focus and the selection to the editor. */
@Component({
  selector: 'cvl-editor-toolbar',
  imports: [FocusBack, HighlightMenu, IconButton, MENU, PageMenuComponent, PluginToolbarItemsComponent, Tooltip],
  host: { class: 'cvl-editor-toolbar', '(mousedown)': '$event.preventDefault()' },
  template: `
    <div #tools role="toolbar" aria-label="Formatting" (keydown)="move(tools, $event)">
      @for (group of groups; track $index; let firstGroup = $first) {
        @if (!firstGroup) {
          <hr aria-orientation="vertical" />
        }
        @for (button of group; track button.key; let first = $first) {
          @if (button.key === 'highlight') {
            <button
              [cvlIconButton]="button.icon"
              small
              cvlFocusBack
              tabindex="-1"
              [cvlTooltip]="button.title"
              [disabled]="readOnly()"
              [attr.aria-pressed]="active().has(button.key)"
              [cvlMenuTrigger]="colours.menu()"
            ></button>
          } @else {
            <button
              small
              [cvlIconButton]="button.icon"
              [cvlTooltip]="button.title"
              [cvlTooltipKeys]="button.shortcut"
              [attr.aria-label]="button.icon ? button.title : null"
              [tabindex]="firstGroup && first ? 0 : -1"
              [disabled]="readOnly()"
              [attr.aria-pressed]="active().has(button.key)"
              (click)="session.run(islandId(), button.key)"
            >
              {{ button.icon ? '' : button.text }}
            </button>
          }
        }
      }
    </div>
    <cvl-plugin-toolbar-items />
    <button
      [cvlIconButton]="reading() ? 'lucidePenLine' : 'lucideBookOpen'"
      small
      [cvlTooltip]="viewTitle()"
      (click)="session.toggleRead(islandId())"
    ></button>
    <cvl-page-menu [islandId]="islandId()" [path]="path()" />
    <cvl-highlight-menu
      #colours
      [active]="active()"
      (picked)="session.setHighlight(islandId(), $event)"
      (removed)="session.removeHighlight(islandId())"
    />
  `,
})
export class EditorToolbarComponent {
  readonly islandId = input.required<string>();
  readonly path = input.required<string>();
  protected readonly session = inject(EditorSessionService);
  protected readonly groups = FORMAT_BUTTONS;
  protected readonly move = moveInToolbar;
  protected readonly readOnly = computed(() => this.session.readOnlyFor(this.islandId()));
  protected readonly active = computed(() => this.session.activeFor(this.islandId()));
  protected readonly reading = computed(() => this.session.modeFor(this.islandId()) === 'read');
  protected readonly viewTitle = computed(() =>
    this.reading() ? 'Current view: Reading. Click to edit' : 'Current view: Editing. Click to read',
  );
}
