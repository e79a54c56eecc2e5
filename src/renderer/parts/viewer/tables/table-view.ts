import { Component, computed, input, linkedSignal, output } from '@angular/core';
import { TABS } from '../../../ui/tabs/tabs.ts';
import { VirtualRows } from '../../../ui/behaviour/virtual-rows.ts';
import { fileContent } from '../file-content.ts';
import { PreviewEnd } from '../preview-end.ts';
import { FileWaiting } from '../waiting.ts';
import { readTables } from './read-tables.ts';
import type { TableFile } from './tables.ts';

const ROW_HEIGHT = 29;
/** A character's width in parts of its height, in the middle of narrow and wide ones. */
const CHARACTER = 0.64;
const PADDING = 2.4;

/** The sheets of a table file, one at a time. Only the rows in sight are drawn. */
@Component({
  selector: 'cvl-table-view',
  imports: [FileWaiting, PreviewEnd, TABS, VirtualRows],
  host: { class: 'flex h-full flex-col' },
  template: `
    @if (table(); as table) {
      @if (content.value()!.length > 1) {
        <div cvlTabs class="shrink-0 px-4 py-2" [value]="'' + sheet()" (valueChange)="sheet.set(+$event)">
          <div cvlTabList class="cvl-scroll -m-0.5 p-0.5" aria-label="Sheets">
            @for (other of content.value(); track $index) {
              <button [cvlTab]="'' + $index">{{ other.name }}</button>
            }
          </div>
        </div>
      }
      <div class="cvl-scroll cvl-file-table" role="region" [attr.aria-label]="table.name || 'Table'" tabindex="0">
        <div
          role="table"
          [attr.aria-rowcount]="table.rows.length"
          [style.--columns]="columns()"
          [style.font-size.em]="zoom()"
        >
          @if (table.rows[0]; as header) {
            <div role="row" class="cvl-file-table-head" [style.height.px]="rowHeight()">
              @for (width of table.widths; track $index) {
                <span role="columnheader">{{ header[$index] }}</span>
              }
            </div>
          }
          <div
            role="rowgroup"
            [cvlVirtualRows]="table.rows.length - 1"
            [rowHeight]="rowHeight()"
            #list="cvlVirtualRows"
          >
            @for (index of list.shown(); track index) {
              <div
                role="row"
                [attr.aria-rowindex]="index + 2"
                [style.top.px]="list.topOf(index)"
                [style.height.px]="rowHeight()"
              >
                @for (width of table.widths; track $index) {
                  <span role="cell">{{ table.rows[index + 1]![$index] }}</span>
                }
              </div>
            }
          </div>
        </div>
      </div>
      @if (table.stopsAt; as end) {
        <cvl-preview-end class="px-4 py-2" [at]="end" (openExternally)="openExternally.emit()" />
      }
    } @else {
      <cvl-file-waiting [failed]="!!content.error()" (openExternally)="openExternally.emit()" />
    }
  `,
})
export class TableView {
  readonly path = input.required<string>();
  readonly kind = input.required<TableFile['kind']>();
  readonly zoom = input(1);
  readonly openExternally = output();

  protected readonly content = fileContent(this.path, (url, signal) => readTables(this.kind(), url, signal));
  protected readonly sheet = linkedSignal({ source: this.path, computation: () => 0 });
  protected readonly table = computed(() =>
    this.content.hasValue() ? (this.content.value()[this.sheet()] ?? this.content.value()[0]) : undefined,
  );
  protected readonly columns = computed(() =>
    this.table()
      ?.widths.map((width) => `${(width * CHARACTER + PADDING).toFixed(2)}em`)
      .join(' '),
  );
  protected readonly rowHeight = computed(() => Math.round(ROW_HEIGHT * this.zoom()));
}
