import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { DomSanitizer } from '@angular/platform-browser';
import { folderName, folderPagePath, type TreeNode } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { EditorHostComponent } from '../../parts/editor/host/editor-host.ts';
import { nodeAt } from '../../parts/files/content-kind.ts';
import { EditorToolbarComponent } from '../toolbar/editor-toolbar.ts';
import { sorted } from '../../parts/files/tree-rows.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Button } from '../../ui/controls/button.ts';
import { fileDisplayName, fileKindColor, fileKindLabel, nodeIcon } from '../../ui/format/files.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { acceptDrop, bringsFiles, leavesElement } from '../../ui/behaviour/outside-files.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { VirtualRows } from '../../ui/behaviour/virtual-rows.ts';
import { type ViewMode, viewModeFor } from './view-mode.ts';

const COLUMNS = 4;
const VIEWS: readonly { mode: ViewMode; label: string; icon: string }[] = [
  { mode: 'list', label: 'List view', icon: 'lucideList' },
  { mode: 'gallery', label: 'Gallery view', icon: 'lucideLayoutGrid' },
];

/** What a folder holds, below the folder's own page if it has one. */
@Component({
  selector: 'cvl-folder-view',
  imports: [Badge, Button, EditorHostComponent, EditorToolbarComponent, Icon, IconButton, Tooltip, VirtualRows],
  host: {
    class: 'cvl-folder cvl-scroll',
    '[attr.data-drop]': 'droppingFiles() || null',
    '(dragover)': 'onDragOver($event)',
    '(dragleave)': 'onDragLeave($event)',
    '(drop)': 'onDrop($event)',
  },
  template: `
    @if (hasPage()) {
      <cvl-editor-toolbar [islandId]="islandId()" [path]="pagePath()" />
      <cvl-editor-host [islandId]="islandId()" [path]="pagePath()" [scrollPastEnd]="false" />
      <hr class="cvl-separator" />
    }
    <section class="cvl-folder-items">
      <header>
        @if (node()?.icon; as icon) {
          <span aria-hidden="true">{{ icon }}</span>
        } @else {
          <cvl-icon name="lucideFolder" />
        }
        <h1>{{ name() }}</h1>
        <span class="cvl-meta tabular-nums">{{ items().length }} {{ items().length === 1 ? 'item' : 'items' }}</span>
        <div role="group" aria-label="Listing style">
          @for (view of views; track view.mode) {
            <button
              [cvlIconButton]="view.icon"
              small
              [cvlTooltip]="view.label"
              [attr.aria-pressed]="view.mode === viewMode()"
              (click)="choose(view.mode)"
            ></button>
          }
        </div>
      </header>
      @if (!hasPage()) {
        <div class="cvl-no-page">
          <button cvlButton variant="ghost" (click)="createFolderPage()">
            <cvl-icon name="lucideFilePlus" size="14" />Create page
          </button>
        </div>
      }
      @if (!items().length) {
        <p class="text-muted-foreground">This folder is empty.</p>
      } @else if (viewMode() === 'list') {
        <div #list="cvlVirtualRows" [cvlVirtualRows]="items().length" rowHeight="36">
          @for (line of list.shownOf(items()); track line.item.path) {
            @let index = line.index;
            @let item = line.item;
            <button type="button" class="cvl-line-item" [style.top.px]="list.topOf(index)" (click)="ui.open(item.path)">
              <cvl-icon [name]="icon(item)" [style.color]="tint(item.fileType)" />
              <b class="cvl-label">{{ label(item.name, item.fileType) }}</b>
              @if (item.fileType) {
                <span cvlBadge>{{ badge(item.fileType) }}</span>
              }
            </button>
          }
        </div>
      } @else {
        <div #gallery="cvlVirtualRows" [cvlVirtualRows]="galleryRows().length" rowHeight="172">
          @for (index of gallery.shown(); track index) {
            <div class="cvl-gallery-row" [style.top.px]="gallery.topOf(index)">
              @for (item of galleryRows()[index]; track item.path) {
                <button type="button" (click)="ui.open(item.path)">
                  <span>
                    @if (item.fileType === 'image') {
                      <img loading="lazy" decoding="async" [src]="thumbUrl(item.path)" [alt]="item.name" />
                    } @else {
                      <cvl-icon [name]="icon(item)" size="24" [style.color]="tint(item.fileType)" />
                    }
                  </span>
                  <b class="cvl-label">{{ label(item.name, item.fileType) }}</b>
                </button>
              }
            </div>
          }
        </div>
      }
    </section>
  `,
})
export class FolderViewComponent {
  readonly path = input.required<string>();
  readonly islandId = input.required<string>();

  readonly #engine = inject(EngineService);
  readonly #toast = inject(ToastService);
  readonly #sanitizer = inject(DomSanitizer);
  protected readonly ui = inject(UiStateService);

  protected readonly views = VIEWS;
  protected readonly icon = nodeIcon;
  protected readonly tint = fileKindColor;
  protected readonly label = fileDisplayName;
  protected readonly badge = fileKindLabel;

  protected readonly name = computed(() => folderName(this.path()));
  protected readonly pagePath = computed(() => folderPagePath(this.path()));
  protected readonly node = computed(() => nodeAt(this.#engine.tree(), this.path()));
  readonly #children = computed(() => this.node()?.children ?? []);
  protected readonly hasPage = computed(() => this.#children().some(({ path }) => path === this.pagePath()));
  protected readonly items = computed(() =>
    sorted(
      this.#children().filter(({ path }) => path !== this.pagePath()),
      'name-asc',
    ),
  );
  protected readonly galleryRows = computed(() => rowsOf(this.items()));
  /** What the person chose for this folder, else what suits it. */
  readonly #chosen = linkedSignal({ source: this.path, computation: (): ViewMode | null => null });
  protected readonly viewMode = computed(() => this.#chosen() ?? viewModeFor(this.items()));
  protected readonly droppingFiles = signal(false);

  protected choose(mode: ViewMode): void {
    this.#chosen.set(mode);
  }

  protected thumbUrl(path: string) {
    return this.#sanitizer.bypassSecurityTrustUrl(this.#engine.fileUrl(path));
  }

  protected createFolderPage(): Promise<boolean> {
    return attempt({ told: this.#toast }, () => this.#engine.createPage(this.pagePath()));
  }

  protected onDragOver(event: DragEvent): void {
    const isHere = bringsFiles(event) && !isOverEditor(event);
    this.droppingFiles.set(isHere);
    if (isHere) acceptDrop(event, 'copy');
  }

  protected onDragLeave(event: DragEvent): void {
    if (leavesElement(event)) this.droppingFiles.set(false);
  }

  protected onDrop(event: DragEvent): void {
    this.droppingFiles.set(false);
    if (!bringsFiles(event) || isOverEditor(event)) return;
    event.preventDefault();
    const files = [...event.dataTransfer!.files];
    void attempt({ told: this.#toast }, () => this.#engine.importFiles(files, this.path()));
  }
}

/** The editor takes what is dropped on it into the page. */
const isOverEditor = ({ target }: DragEvent): boolean => (target as Element).closest('cvl-editor-host') !== null;

const rowsOf = (items: readonly TreeNode[]): TreeNode[][] =>
  Array.from({ length: Math.ceil(items.length / COLUMNS) }, (_, row) =>
    items.slice(row * COLUMNS, (row + 1) * COLUMNS),
  );
