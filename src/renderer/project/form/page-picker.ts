import { Component, computed, inject, signal } from '@angular/core';
import { isCanvasPath } from '@corvelane/protocol';
import { documentBasename } from '@corvelane/protocol/util/names';
import { EngineService } from '../../app/engine/engine-service.ts';
import { fuzzyFilter } from '../../ui/behaviour/fuzzy-filter.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { COMMAND } from '../../ui/overlays/command.ts';
import { injectDialog } from '../../ui/overlays/dialog.ts';

const PAGE_PICKER_LIMIT = 80;

export interface PagePickerContext {
  title: string;
  /** A "document" may also be a canvas. */
  kind: 'page' | 'document';
}

/** A dialog that finds one page and answers its path. */
@Component({
  selector: 'cvl-page-picker',
  imports: [COMMAND, Icon],
  template: `
    <div
      cvlCommand
      cvlKeyboardNav
      [(search)]="query"
      [filter]="rank.keepAll"
      [cvlCommandRank]="rows()"
      #rank="cvlCommandRank"
    >
      <div class="cvl-command-bar">
        <cvl-icon name="lucideSearch" />
        <input cvlCommandInput [attr.aria-label]="dialog.context.title" [placeholder]="dialog.context.title" />
      </div>
      <div cvlCommandList aria-label="Pages">
        @for (row of rows(); track row.path) {
          <button cvlCommandItem [value]="row.path" (chosen)="dialog.close(row.path)">
            <cvl-icon [name]="row.icon" size="14" />
            <span class="shrink-0">{{ row.title }}</span>
            <span class="cvl-meta cvl-label text-end">{{ row.path }}</span>
          </button>
        }
        <p *cvlCommandEmpty class="px-2.5 py-1 text-muted-foreground">
          {{ query().trim() ? 'No matching pages' : 'No pages yet' }}
        </p>
      </div>
      <p class="px-4.5 py-2 text-meta text-muted-foreground" aria-hidden="true">↑↓ navigate · ↵ choose · Esc close</p>
    </div>
  `,
})
export class PagePickerComponent {
  protected readonly dialog = injectDialog<PagePickerContext, string>();
  readonly #engine = inject(EngineService);

  protected readonly query = signal('');
  readonly #all = computed(() => {
    const { pageList, documentList } = this.#engine;
    const paths = this.dialog.context.kind === 'page' ? pageList() : documentList();
    return paths.map((path) => ({
      path,
      title: documentBasename(path),
      icon: isCanvasPath(path) ? 'lucidePalette' : 'lucideFileText',
    }));
  });
  protected readonly rows = computed(() =>
    fuzzyFilter(
      this.#all(),
      this.query(),
      ({ title }) => title,
      ({ path }) => path,
    ).slice(0, PAGE_PICKER_LIMIT),
  );
}
