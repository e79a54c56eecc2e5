import { Component, computed, inject } from '@angular/core';
import { documentBasename, isCanvasPath } from '@corvelane/protocol';
import { plainText } from '@corvelane/protocol/model/pages/plain-text';
import { EditorSessionService } from '../app/sessions/editor-session-service.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { openPagePath } from './open-page-path.ts';

/** The headings of the open page, each a way to its place and to a link that leads there. */
@Component({
  selector: 'cvl-outline-panel',
  imports: [EmptyState, Icon, IconButton, Tooltip],
  host: { class: 'cvl-scroll block min-h-0 grow px-4 py-2' },
  template: `
    <ul class="cvl-toc">
      @for (item of items(); track $index) {
        <li [style.--level]="item.level - 1 || null">
          @let text = plainText(item.text);
          <button class="cvl-label" [cvlTooltip]="text.length > 40 ? text : ''" (click)="goToLine(item.line)">
            {{ text }}
          </button>
          <button
            cvlIconButton="lucideLink"
            small
            iconSize="12"
            cvlTooltip="Copy a link to this heading"
            (click)="copyHeadingLink(item.text)"
          ></button>
        </li>
      } @empty {
        <li cvlEmptyState>
          <cvl-icon name="lucideListTree" size="24" />
          {{ path() === null ? 'Open a page to see its outline.' : 'No headings on this page yet.' }}
        </li>
      }
    </ul>
  `,
})
export class OutlinePanelComponent {
  readonly #session = inject(EditorSessionService);
  protected readonly path = openPagePath();
  protected readonly items = computed(() => {
    const path = this.path();
    return path === null || isCanvasPath(path) ? [] : this.#session.outline();
  });

  protected readonly plainText = plainText;

  protected goToLine(line: number): void {
    const pane = this.#session.activeIslandId();
    if (pane !== null) this.#session.goToLine(pane, line);
  }

  protected copyHeadingLink(heading: string): void {
    const path = this.path();
    if (path !== null) void navigator.clipboard.writeText(`[[${documentBasename(path)}#${heading}]]`);
  }
}
