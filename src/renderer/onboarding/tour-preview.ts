import { Component, input } from '@angular/core';
import type { SampleFile } from './sample-files.ts';

/** Shows what each kind of file looks like when it is open. */
@Component({
  selector: 'cvl-tour-preview',
  template: `
    @switch (kind()) {
      @case ('page') {
        <h2>Q3 launch overview</h2>
        <p class="text-muted-foreground">
          We ship the editor first, then sync. Scope and owners live in <span class="text-primary">[[Pricing]]</span>.
        </p>
        <blockquote>Decision: no public beta before the import path is solid.</blockquote>
      }
      @case ('artifact') {
        <div class="cvl-tour-columns">
          @for (column of columns; track column.title) {
            <div>
              <b>{{ column.title }}</b>
              @for (card of column.cards; track card) {
                <span>{{ card }}</span>
              }
            </div>
          }
        </div>
        <p class="cvl-meta">Live from Projects/ · updated just now</p>
      }
      @case ('canvas') {
        <svg viewBox="0 0 280 180" aria-hidden="true">
          <rect x="16" y="20" width="96" height="48" rx="8" />
          <text x="64" y="49">Editor</text>
          <rect x="168" y="108" width="96" height="48" rx="8" />
          <text x="216" y="137">Sync</text>
          <path d="M112 44c40 0 16 88 56 88" />
        </svg>
      }
      @case ('pdf') {
        <div class="cvl-tour-sheet"><b></b><i></i><i></i><i></i><u></u></div>
      }
      @case ('image') {
        <div class="cvl-tour-wordmark">corvelane</div>
      }
      @case ('spreadsheet') {
        <table>
          <thead>
            <tr>
              <th>Plan</th>
              <th>Seats</th>
              <th>Price</th>
            </tr>
          </thead>
          <tbody>
            @for (row of prices; track row[0]) {
              <tr>
                @for (cell of row; track $index) {
                  <td>{{ cell }}</td>
                }
              </tr>
            }
          </tbody>
        </table>
      }
    }
  `,
})
export class TourPreview {
  readonly kind = input.required<SampleFile['kind']>();
  protected readonly columns = [
    { title: 'Now', cards: ['Editor', 'Import'] },
    { title: 'Next', cards: ['Sync'] },
    { title: 'Later', cards: ['Mobile', 'Web viewer'] },
  ];
  protected readonly prices = [
    ['Solo', '1', '$0'],
    ['Team', '2 to 20', '$12'],
    ['Company', '21+', '$20'],
  ];
}
