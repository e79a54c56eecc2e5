import { Component, signal } from '@angular/core';
import { Icon } from '../ui/icons/icon.ts';
import { Panel } from '../ui/layout/panel.ts';
import { SAMPLE_FILES, type SampleFile } from './sample-files.ts';
import { TourPreview } from './tour-preview.ts';
import { TourText } from './tour-text.ts';

@Component({
  selector: 'cvl-tour-data-step',
  imports: [Icon, Panel, TourPreview, TourText],
  host: { class: 'cvl-beside' },
  template: `
    <section class="cvl-tour-files">
      <div>
        <p class="cvl-sidebar-row"><cvl-icon name="lucideChevronDown" size="12" /><b>Q3 launch</b></p>
        @for (file of files; track file.name) {
          <button
            type="button"
            class="cvl-sidebar-row"
            [attr.data-file]="file.name"
            [attr.aria-current]="file === selected() ? 'true' : null"
            (click)="select(file)"
          >
            <cvl-icon [name]="file.icon" /><span class="truncate">{{ file.name }}</span>
          </button>
        }
        <div class="cvl-tour-captions">
          @for (file of files; track file.name) {
            <p [class.invisible]="file !== selected()" [attr.aria-hidden]="file !== selected() || null">
              {{ file.caption }}
            </p>
          }
        </div>
      </div>
      <div cvlPanel="flush">
        <header><cvl-icon [name]="selected().icon" size="14" />{{ selected().name }}</header>
        <cvl-tour-preview [attr.data-preview]="selected().kind" [kind]="selected().kind" />
      </div>
    </section>
    <cvl-tour-text tag="01 · Data" heading="One folder for everything you know">
      Pages, interactive artifacts, canvases, PDFs, images, spreadsheets, documents and slides all open right in the
      app.
    </cvl-tour-text>
  `,
})
export class TourDataStepComponent {
  protected readonly files = SAMPLE_FILES;
  protected readonly selected = signal<SampleFile>(SAMPLE_FILES[0]);

  protected select(file: SampleFile): void {
    this.selected.set(file);
  }
}
