/*
 * Draws a toolbar of icon buttons for a table, in groups for the row, the column, the alignment
 * and the table as a whole. `toolsFor` turns the table's state and actions into plain
 * descriptions, and the template draws each one without knowing what it does. The groups are
 * computed from `content`, so new content brings new disabled and pressed states. The buttons are
 * out of the tab order; key presses on the bar go to `moveInToolbar`, which moves the focus among
 * the enabled ones.
 */
import { Component, computed, ElementRef, inject, input } from '@angular/core';
import { IconButton } from '../../../ui/controls/icon-button.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import type { TableBarContent } from '../options.ts';
import { moveInToolbar } from './toolbar-keys.ts';

interface Tool {
  /**
   * Serves as the tooltip and as the tracking key, so it has to be unique within its group.
   */
  readonly text: string;
  readonly icon: string;
  /**
   * Called as a member of the tool, so an action passed in here cannot rely on `this` being the
   * actions object.
   */
  readonly run: () => void;
  readonly disabled?: boolean;
  /**
   * Left undefined for a plain button, which then gets no `aria-pressed` at all; false marks a
   * toggle that is off.
   */
  readonly pressed?: boolean;
  readonly destructive?: boolean;
}

interface ToolGroup {
  /**
   * Without it, the group shows no caption and has no `aria-label`.
   */
  readonly label?: string;
  readonly tools: readonly Tool[];
}

/** What can be done with the table in which somebody works, and with its row and column. */
@Component({
  selector: 'cvl-table-bar',
  imports: [IconButton, Tooltip],
  host: {
    class: 'cvl-floating-bar',
    role: 'toolbar',
    'aria-label': 'Table',
    '(mousedown)': '$event.preventDefault()',
    '(keydown)': 'move(host, $event)',
  },
  template: `
    @for (group of groups(); track $index) {
      <div role="group" [attr.aria-label]="group.label">
        @if (group.label; as label) {
          <span aria-hidden="true">{{ label }}</span>
        }
        @for (tool of group.tools; track tool.text) {
          <button
            [cvlIconButton]="tool.icon"
            small
            tabindex="-1"
            [class.cvl-destructive]="tool.destructive"
            [cvlTooltip]="tool.text"
            [disabled]="tool.disabled"
            [attr.aria-pressed]="tool.pressed"
            (click)="tool.run()"
          ></button>
        }
      </div>
    }
  `,
})
export class TableBar {
  readonly content = input.required<TableBarContent>();
  protected readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /**
   * A template reaches only members of its class, so the imported function has to be one.
   */
  protected readonly move = moveInToolbar;
  protected readonly groups = computed(() => toolsFor(this.content()));
}

/**
 * Rows and columns count from 0, and null means that there is none to act on. `!row` therefore
 * covers both null and the first row, which cannot move up. With a `rowCount` of 3, row 2 equals
 * `rowCount - 1` and cannot move down. In the header, inserting below stays possible even when
 * `row` is null. The last remaining column cannot be deleted.
 */
function toolsFor({ state, actions }: TableBarContent): readonly ToolGroup[] {
  const { row, column, inHeader, rowCount, columnCount, alignment } = state;
  const noRow = row === null;
  const noColumn = column === null;
  return [
    {
      label: 'Row',
      tools: [
        {
          text: 'Insert a row above this one',
          icon: 'lucideBetweenHorizontalStart',
          run: actions.insertRowAbove,
          disabled: noRow,
        },
        {
          text: 'Insert a row below this one',
          icon: 'lucideBetweenHorizontalEnd',
          run: actions.insertRowBelow,
          disabled: noRow && !inHeader,
        },
        { text: 'Move this row up', icon: 'lucideArrowUp', run: actions.moveRowUp, disabled: !row },
        {
          text: 'Move this row down',
          icon: 'lucideArrowDown',
          run: actions.moveRowDown,
          disabled: noRow || row === rowCount - 1,
        },
        { text: 'Delete this row', icon: 'lucideTrash2', run: actions.deleteRow, disabled: noRow, destructive: true },
      ],
    },
    {
      label: 'Column',
      tools: [
        {
          text: 'Insert a column to the left',
          icon: 'lucideBetweenVerticalStart',
          run: actions.insertColumnLeft,
          disabled: noColumn,
        },
        {
          text: 'Insert a column to the right',
          icon: 'lucideBetweenVerticalEnd',
          run: actions.insertColumnRight,
          disabled: noColumn,
        },
        { text: 'Move this column left', icon: 'lucideArrowLeft', run: actions.moveColumnLeft, disabled: !column },
        {
          text: 'Move this column right',
          icon: 'lucideArrowRight',
          run: actions.moveColumnRight,
          disabled: noColumn || column === columnCount - 1,
        },
        {
          text: 'Delete this column',
          icon: 'lucideTrash2',
          run: actions.deleteColumn,
          disabled: noColumn || columnCount <= 1,
          destructive: true,
        },
      ],
    },
    {
      tools: (
        [
          ['left', 'Align this column left', 'lucideAlignLeft'],
          ['center', 'Center this column', 'lucideAlignCenter'],
          ['right', 'Align this column right', 'lucideAlignRight'],
        ] as const
      ).map(([side, text, icon]) => ({
        text,
        icon,
        // `as const` above keeps `side` one of three literals instead of any string.
        run: () => actions.setAlignment(side),
        disabled: noColumn,
        pressed: alignment === side,
      })),
    },
    {
      tools: [
        { text: 'Edit as Markdown', icon: 'lucideCode', run: actions.editMarkdown },
        { text: 'Delete the whole table', icon: 'lucideTrash2', run: actions.deleteTable, destructive: true },
      ],
    },
  ];
}
