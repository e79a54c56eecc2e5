import { computed, inject, Service, signal } from '@angular/core';
import { FileTreeModel } from './file-tree-model.ts';
import { newRow, type TreeDraft } from './tree-draft.ts';
import { lastIndexWithin, type TreeRow } from './tree-rows.ts';

/** The tree's lines with the name that is being typed among them, and where in them the keyboard is. */
@Service()
export class TreeCursor {
  readonly #model = inject(FileTreeModel);
  readonly #place = signal<{ path: string; index: number } | null>(null);

  readonly draft = signal<TreeDraft | null>(null);
  /** The path of the row that is to be shown and to have the focus, once it is drawn. */
  readonly wanted = signal<{ path: string; centred: boolean } | null>(null);

  readonly #created = computed(() => {
    const draft = this.draft();
    return draft && draft.mode !== 'rename' ? newRow(draft) : null;
  });
  /** A new item stands after all that its folder shows. */
  readonly draftAfterIndex = computed(() => lastIndexWithin(this.#model.visibleNodes(), this.draft()?.target ?? ''));
  readonly lines = computed((): readonly TreeRow[] => {
    const [rows, created] = [this.#model.visibleNodes(), this.#created()];
    return created ? rows.toSpliced(this.draftAfterIndex() + 1, 0, created) : rows;
  });
  /** The row whose name is a field. */
  readonly namedPath = computed(() => this.#created()?.path ?? this.draft()?.target ?? null);

  /** When the row goes, the next one takes its place. */
  readonly index = computed(() => {
    const place = this.#place();
    const index = this.indexOf(place?.path ?? this.#model.activePath());
    return index >= 0 ? index : Math.max(0, Math.min(place?.index ?? 0, this.lines().length - 1));
  });
  readonly row = computed(() => this.lines()[this.index()]);

  indexOf(path: string | null | undefined): number {
    return path ? this.lines().findIndex((row) => row.path === path) : -1;
  }

  /** The focus has come to a row. */
  arrived(path: string, index: number): void {
    this.#place.set({ path, index });
  }

  focus(path = this.row()?.path, { centred = false } = {}): void {
    if (path !== undefined) this.wanted.set({ path, centred });
  }
}
