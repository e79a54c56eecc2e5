import { computed, inject, linkedSignal, Service, signal } from '@angular/core';
import { FileTreeModel } from './file-tree-model.ts';
import { newRow, type TreeDraft } from './tree-draft.ts';
import { lastIndexWithin, type TreeRow } from '../../parts/files/tree-rows.ts';

/** The tree's lines with the name that is being typed among them, and where in them the keyboard is. */
@Service()
export class TreeCursor {
  readonly #model = inject(FileTreeModel);
  readonly #place = signal<string | null>(null);

  readonly draft = signal<TreeDraft | null>(null);
  /** The path of the row that is to be shown and to have the focus, once it is drawn. */
  readonly wanted = signal<{ path: string; centred: boolean } | null>(null);

  readonly #created = computed(() => {
    const draft = this.draft();
    return draft && draft.mode !== 'rename' ? newRow(draft) : null;
  });
  readonly lines = computed((): readonly TreeRow[] => {
    const [rows, created] = [this.#model.visibleNodes(), this.#created()];
    // A new item stands after all that its folder shows.
    return created ? rows.toSpliced(lastIndexWithin(rows, this.draft()!.target) + 1, 0, created) : rows;
  });
  /** The row whose name is a field. */
  readonly namedPath = computed(() => this.#created()?.path ?? this.draft()?.target ?? null);

  /** When the row goes, the next one takes its place. */
  readonly index = linkedSignal<number, number>({
    source: () => this.indexOf(this.#place() ?? this.#model.activePath()),
    computation: (index, previous) => (index >= 0 ? index : (previous?.value ?? 0)),
  });
  readonly row = computed(() => this.lines()[this.index()] ?? this.lines().at(-1));

  indexOf(path: string | null | undefined): number {
    return path ? this.lines().findIndex((row) => row.path === path) : -1;
  }

  goTo(path: string): void {
    this.#place.set(path);
  }

  /** Goes there at once, for the next key, and brings the focus as soon as the row is drawn. */
  focus(path = this.row()?.path, { centred = false } = {}): void {
    if (path === undefined) return;
    this.goTo(path);
    this.wanted.set({ path, centred });
  }
}
