import {
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  output,
  signal,
  untracked,
  viewChild,
  ViewEncapsulation,
} from '@angular/core';
import type { CanvasDocument } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { EditorSessionService } from '../../app/sessions/editor-session-service.ts';
import { WindowKeys } from '../../app/start/window-keys.ts';
import { ThemeService } from '../../app/theme/theme-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { isPersonalPath } from '../../ui/format/files.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { withScene } from './canvas-changes.ts';
import { shownFiles } from './canvas-difference.ts';
import { checkCanvasDocument } from './canvas-document.ts';
import { type CanvasFile, type CanvasPane, NOT_A_CANVAS } from './canvas-file.ts';
import { CANVAS_FILES } from './canvas-files-service.ts';
import { IMAGE_REFUSAL_SENTENCES, ImageIntake, type SceneFile } from './canvas-images.ts';
import { canvasLinkTarget } from './canvas-link.ts';
import { CanvasRoom } from './live/canvas-room.ts';
import { LiveCanvas } from './live/live-canvas.ts';
import { LiveImages } from './live/live-images.ts';
import { type Interaction, mountWhiteboard, type Whiteboard } from './whiteboard.ts';

/** A canvas of the workspace, on a whiteboard that saves by itself. */
@Component({
  selector: 'cvl-canvas-view',
  imports: [Button, EmptyState, Icon],
  template: `
    @if (problem(); as sentence) {
      <div cvlEmptyState>
        <cvl-icon name="lucideCircleAlert" size="24" />
        Could not open this canvas: {{ sentence }}
        <button cvlButton variant="outline" size="sm" (click)="openAsText.emit()">Open as text</button>
      </div>
    } @else if (isReady()) {
      <div #board class="cvl-whiteboard"></div>
    }
  `,
  styleUrls: ['../../../../node_modules/@excalidraw/excalidraw/dist/prod/index.css', './canvas-view.css'],
  encapsulation: ViewEncapsulation.None,
})
export class CanvasViewComponent {
  readonly path = input.required<string>();
  readonly viewMode = input(false);
  /** What can be done with the whiteboard at all. */
  readonly interaction = input<Interaction>(true);
  /** Shown in place of the file, which then neither changes this nor is changed. */
  readonly overrideDoc = input<CanvasDocument | null>(null);
  readonly openAsText = output();

  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #toast = inject(ToastService);
  readonly #theme = inject(ThemeService);
  readonly #keys = inject(WindowKeys);
  readonly #session = inject(EditorSessionService);

  readonly #file = signal<CanvasFile | null>(null);
  readonly #whiteboard = signal<Whiteboard | null>(null);
  private readonly board = viewChild<ElementRef<HTMLElement>>('board');
  readonly #images = new ImageIntake(({ reason }) => this.#toast.error(IMAGE_REFUSAL_SENTENCES[reason]));

  protected readonly problem = computed(() => {
    const override = this.overrideDoc();
    const problem = override ? !checkCanvasDocument(override).ok && NOT_A_CANVAS : this.#file()?.problem();
    return problem ? problem.replace(/\.*$/, '.') : null;
  });
  protected readonly isReady = computed(() => this.overrideDoc() !== null || this.#file()?.loaded() === true);

  constructor() {
    const files = inject(CANVAS_FILES);
    effect((onCleanup) => {
      const path = this.overrideDoc() ? '' : this.path();
      const file = path ? untracked(() => files.open(path)) : null;
      this.#file.set(file);
      if (file) onCleanup(() => void files.close(file));
    });
    effect((onCleanup) => {
      const host = this.board()?.nativeElement;
      const [file, override] = [this.#file(), this.overrideDoc()];
      const document = override ?? file?.document;
      if (host && document) onCleanup(untracked(() => this.#mount(host, document, override ? null : file)));
    });
    effect(() =>
      this.#whiteboard()?.render({
        theme: this.#theme.mode(),
        viewMode: this.viewMode() || (this.#engine.mayOnlyRead() && !isPersonalPath(this.path())),
        interaction: this.interaction(),
      }),
    );
  }

  /** Shows the document, and brings to the file what is drawn. Answers how to end that. */
  #mount(host: HTMLElement, document: CanvasDocument, file: CanvasFile | null): () => void {
    let live: LiveCanvas | undefined;
    const whiteboard = mountWhiteboard(host, {
      document,
      files: this.#imagesOf(document),
      onReady: () => {
        if (!file) return;
        // Somebody may have changed it in the meantime.
        if (file.document !== document) pane.show(file.document, document);
        file.adopt(drawn(file.document));
        if (this.viewMode()) return;
        live = this.#join(whiteboard, file);
        if (this.#session.takesWriter()) whiteboard.focus();
      },
      onChange: () => {
        pane.report();
        live?.boardChanged();
      },
      onLink: (link) => this.#openLink(link),
      onWindowKey: (event) => this.#keys.press(event),
    });
    const drawn = (before: CanvasDocument): CanvasDocument => {
      const scene = this.viewMode() ? null : whiteboard.scene();
      if (!scene) return before;
      const added = Object.entries(scene.files).filter(([id]) => !Object.hasOwn(before.files, id));
      return withScene(before, { ...scene, files: this.#images.accepted(Object.fromEntries(added)) });
    };
    const pane: CanvasPane = {
      report: () => {
        const now = file && drawn(file.document);
        if (now && now !== file.document) file.change(now, pane);
        return whiteboard.editing();
      },
      show: (changed, before) => whiteboard.show(changed, before, this.#imagesOf(changed)),
    };
    file?.panes.add(pane);
    this.#whiteboard.set(whiteboard);
    return () => {
      pane.report();
      live?.end();
      file?.panes.delete(pane);
      this.#whiteboard.set(null);
      whiteboard.unmount();
    };
  }

  /** Those who have the canvas open on other devices draw on it too. */
  #join(whiteboard: Whiteboard, file: CanvasFile): LiveCanvas {
    const [board, path] = [whiteboard.live(), () => file.path];
    const images = new LiveImages(board, this.#engine, path, this.#images);
    return new LiveCanvas(board, new CanvasRoom(this.#engine, path), images, this.#engine.actorName, document);
  }

  #imagesOf({ elements, files }: CanvasDocument): Record<string, SceneFile> {
    return this.#images.accepted(shownFiles(elements, files));
  }

  #openLink(link: string): boolean {
    const target = canvasLinkTarget(link);
    if (target === null) return false;
    const path = this.#engine.resolveLink(target, this.path());
    if (path === null) this.#toast.info(`Nothing named “${target}” in this workspace yet.`);
    else void this.#ui.open(path);
    return true;
  }
}
