import { Component, effect, inject } from '@angular/core';
import { documentBasename, parentPathOf } from '@corvelane/protocol';
import { EngineService } from '../app/engine/engine-service.ts';
import { liveRead } from '../app/engine/live-read.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { Icon } from '../ui/icons/icon.ts';
import { PageShell } from '../ui/layout/page-shell.ts';

const WHAT_CHANGES_TAGS = ['tree.changed', 'page.changed'] as const;

/** Every tag of the workspace's pages, and the pages of the one that is chosen. */
@Component({
  selector: 'cvl-tags',
  imports: [EmptyState, Icon, PageShell],
  template: `
    <div cvlPageShell>
      <header>
        <h1 class="flex items-center gap-2 font-heading text-heading font-semibold tracking-tight">
          <cvl-icon name="lucideHash" class="text-muted-foreground" />Tags
        </h1>
        <p class="text-muted-foreground">Tags come from each page's properties. Select a tag to see its pages.</p>
      </header>
      @if (tags()?.length) {
        <div class="flex flex-wrap gap-1.5" role="group" aria-label="Tags">
          @for (item of tags(); track item.tag) {
            <button class="cvl-chip" [attr.aria-pressed]="item.tag === ui.activeTag()" (click)="choose(item.tag)">
              #{{ item.tag }}<span class="tabular-nums text-muted-on">{{ item.count }}</span>
            </button>
          }
        </div>
      } @else if (tags()) {
        <div cvlEmptyState class="h-auto grow">
          <cvl-icon name="lucideHash" size="24" />No tags yet. Open a page, then add tags in the Info panel.
        </div>
      }
      @if (ui.activeTag(); as tag) {
        <section class="cvl-lines">
          <header><h2 class="font-semibold">Pages tagged #{{ tag }}</h2></header>
          @for (path of pages(); track path) {
            <button class="cvl-line-item" (click)="ui.open(path)">
              <cvl-icon name="lucideFileText" size="14" /><b>{{ titleOf(path) }}</b>
              <span class="cvl-label cvl-meta">{{ folderOf(path) }}</span>
            </button>
          }
        </section>
      }
    </div>
  `,
})
export class TagsComponent {
  readonly #engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  protected readonly tags = liveRead(() => this.#engine.tagList(), WHAT_CHANGES_TAGS);
  protected readonly pages = liveRead(async () => {
    const tag = this.ui.activeTag();
    return tag === null ? [] : this.#engine.tagPages(tag);
  }, WHAT_CHANGES_TAGS);

  protected readonly titleOf = documentBasename;
  protected readonly folderOf = parentPathOf;

  constructor() {
    effect(() => {
      const [tags, active] = [this.tags(), this.ui.activeTag()];
      if (tags && active !== null && !tags.some(({ tag }) => tag === active)) this.ui.activeTag.set(null);
    });
  }

  protected choose(tag: string): void {
    this.ui.activeTag.update((active) => (active === tag ? null : tag));
  }
}
