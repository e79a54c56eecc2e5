import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { DomSanitizer } from '@angular/platform-browser';
import { classifyFile, isRefusal, folderName } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import type { FileKind } from '../../ui/format/files.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { ViewTabsComponent } from '../../ui/tabs/view-tabs.ts';
import { ArtifactView } from './artifact/artifact-view.ts';
import { fileContent, onFileChange } from './file-content.ts';
import { OfficeView } from './office/office-view.ts';
import { fetchFile, readText, TEXT_PREVIEW_LIMIT } from './read-file.ts';
import { TableView } from './tables/table-view.ts';
import { TextView } from './text-view.ts';
import { FileWaiting } from './waiting.ts';
import { isWholePdf } from './whole-pdf.ts';
import { zoomedIn, zoomedOut, zoomLabel } from './zoom.ts';

const ZOOMABLE: ReadonlySet<FileKind> = new Set(['image', 'csv', 'spreadsheet', 'docx', 'pptx', 'text', 'canvas']);
const TEXTS: ReadonlySet<FileKind> = new Set(['text', 'html', 'canvas', 'unknown']);

/** Shows any file that is not edited here as a page or a canvas, and follows its changes. */
@Component({
  selector: 'cvl-file-viewer',
  imports: [
    ArtifactView,
    Button,
    EmptyState,
    FileWaiting,
    Icon,
    IconButton,
    OfficeView,
    TableView,
    TextView,
    Tooltip,
    ViewTabsComponent,
  ],
  host: { class: 'flex h-full flex-col' },
  template: `
    <header class="cvl-file-bar" role="group" aria-label="File controls">
      <span class="cvl-label">{{ name() }}</span>
      @if (kind() === 'html') {
        <cvl-view-tabs
          ariaLabel="Artifact view"
          [tabs]="modes"
          [value]="htmlMode()"
          (valueChange)="htmlMode.set($event)"
        />
      }
      @if (zoomable()) {
        <button
          cvlIconButton="lucideZoomOut"
          small
          cvlTooltip="Zoom out"
          (click)="zoom.set(zoomedOut(zoom()))"
        ></button>
        <button cvlButton variant="ghost" size="sm" class="tabular-nums" cvlTooltip="Reset zoom" (click)="zoom.set(1)">
          {{ zoomLabel(zoom()) }}
        </button>
        <button cvlIconButton="lucideZoomIn" small cvlTooltip="Zoom in" (click)="zoom.set(zoomedIn(zoom()))"></button>
      }
      <button
        cvlIconButton="lucideExternalLink"
        small
        cvlTooltip="Open in default app"
        (click)="openExternally()"
      ></button>
      <button cvlIconButton="lucideFolderOpen" small cvlTooltip="Reveal in Finder" (click)="reveal()"></button>
    </header>
    <div class="min-h-0 grow">
      @switch (damage() ? 'damaged' : kind()) {
        @case ('damaged') {
          <cvl-file-waiting [failed]="true" [reason]="damage()" (openExternally)="openExternally()" />
        }
        @case ('image') {
          <div class="cvl-scroll cvl-file-picture" tabindex="0">
            <img
              #picture
              [src]="pictureUrl()"
              [alt]="name()"
              [style.width.px]="pictureWidth() && pictureWidth()! * zoom()"
              [style.max-width.%]="100 * zoom()"
              (load)="pictureWidth.set(picture.naturalWidth)"
              (error)="unplayable.set('It is damaged, or no picture.')"
            />
          </div>
        }
        @case ('pdf') {
          @for (url of [frameUrl()]; track url) {
            <iframe class="h-full w-full" [src]="url" [title]="name()"></iframe>
          }
        }
        @case ('video') {
          <div class="cvl-file-picture"><video controls [src]="url()" (error)="unplayable.set(noSound)"></video></div>
        }
        @case ('audio') {
          <div class="cvl-file-picture">
            <div class="cvl-card grid gap-3">
              <b>{{ name() }}</b>
              <audio controls [src]="url()" (error)="unplayable.set(noSound)"></audio>
            </div>
          </div>
        }
        @case ('csv') {
          <cvl-table-view kind="csv" [path]="path()" [zoom]="zoom()" (openExternally)="openExternally()" />
        }
        @case ('spreadsheet') {
          <cvl-table-view kind="spreadsheet" [path]="path()" [zoom]="zoom()" (openExternally)="openExternally()" />
        }
        @case ('docx') {
          <cvl-office-view
            kind="docx"
            [path]="path()"
            [label]="name()"
            [zoom]="zoom()"
            (openExternally)="openExternally()"
          />
        }
        @case ('pptx') {
          <cvl-office-view
            kind="pptx"
            [path]="path()"
            [label]="name()"
            [zoom]="zoom()"
            (openExternally)="openExternally()"
          />
        }
        @default {
          @if (!text.hasValue()) {
            <cvl-file-waiting [failed]="!!text.error()" (openExternally)="openExternally()" />
          } @else if (text.value(); as content) {
            @if (kind() === 'html' && htmlMode() === 'preview' && !content.truncated) {
              @for (path of [path()]; track path) {
                <cvl-artifact-view [path]="path" [html]="content.text" />
              }
            } @else {
              <cvl-text-view [content]="content" [zoom]="zoom()" (openExternally)="openExternally()" />
            }
          } @else {
            <div cvlEmptyState>
              <cvl-icon name="lucideArchive" size="24" /><b>{{ name() }}</b>No preview available.
              <div class="flex gap-2">
                <button cvlButton variant="outline" (click)="openExternally()">Open in default app</button>
                <button cvlButton variant="outline" (click)="reveal()">Reveal in Finder</button>
              </div>
            </div>
          }
        }
      }
    </div>
  `,
})
export class FileViewerComponent {
  /** Any path of the workspace, also one that its tree does not list. */
  readonly path = input.required<string>();

  readonly #engine = inject(EngineService);
  readonly #bridge = inject(BRIDGE);
  readonly #sanitizer = inject(DomSanitizer);

  protected readonly name = computed(() => folderName(this.path()));
  protected readonly kind = computed((): FileKind => {
    const listed = this.#engine.fileList().find(({ path }) => path === this.path())?.fileType;
    const kind = listed ?? classifyFile(this.path());
    return kind === 'markdown' ? 'text' : kind;
  });
  /** Null for a file that holds no text. */
  protected readonly text = fileContent(
    () => (TEXTS.has(this.kind()) ? this.path() : undefined),
    async (url, signal, path) =>
      this.kind() === 'unknown' && !(await this.#holdsText(path))
        ? null
        : readText(await fetchFile(url, signal), TEXT_PREVIEW_LIMIT),
  );

  protected readonly zoom = linkedSignal({ source: this.path, computation: () => 1 });
  protected readonly zoomable = computed(
    () =>
      ZOOMABLE.has(this.kind()) || (this.kind() === 'unknown' && this.text.hasValue() && this.text.value() !== null),
  );
  protected readonly htmlMode = linkedSignal({ source: this.path, computation: () => 'preview' });
  protected readonly modes = [
    { value: 'preview', label: 'Preview', tooltip: 'Rendered artifact' },
    { value: 'source', label: 'Source', tooltip: 'HTML source' },
  ];

  /** Makes the address of a changed picture another one, so that it is loaded again. */
  readonly #version = signal(0);
  protected readonly url = computed(
    () => this.#engine.fileUrl(this.path()) + (this.#version() ? `?v=${this.#version()}` : ''),
  );
  protected readonly pictureUrl = computed(() => this.#sanitizer.bypassSecurityTrustUrl(this.url()));
  /** The web view's own reader opens without its list of pages. */
  protected readonly frameUrl = computed(() =>
    this.#sanitizer.bypassSecurityTrustResourceUrl(`${this.url()}#navpanes=0`),
  );

  /** As wide as it is, or as the view when that is narrower; null until it is known. */
  protected readonly pictureWidth = linkedSignal<string, number | null>({ source: this.path, computation: () => null });

  readonly #wholePdf = fileContent(() => (this.kind() === 'pdf' ? this.path() : undefined), isWholePdf);
  /** What the web view said of a picture or a recording. */
  protected readonly unplayable = linkedSignal({ source: this.url, computation: () => '' });
  protected readonly noSound = 'It is damaged, or of a kind that cannot be played here.';
  protected readonly damage = computed(() =>
    this.#wholePdf.error() || (this.#wholePdf.hasValue() && !this.#wholePdf.value())
      ? 'It is damaged or incomplete.'
      : this.unplayable(),
  );

  protected readonly zoomedIn = zoomedIn;
  protected readonly zoomedOut = zoomedOut;
  protected readonly zoomLabel = zoomLabel;

  constructor() {
    onFileChange(this.path, () => this.#version.update((version) => version + 1));
  }

  protected openExternally(): void {
    void this.#bridge.openFileExternally(this.path());
  }

  protected reveal(): void {
    void this.#bridge.revealInFinder(this.path());
  }

  async #holdsText(path: string): Promise<boolean> {
    try {
      return (await this.#engine.fileExtract(path)).kind === 'text';
    } catch (error) {
      if (isRefusal(error, 'no_text')) return false;
      throw error;
    }
  }
}
