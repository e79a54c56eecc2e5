import { computed, effect, inject, Service, untracked } from '@angular/core';
import { ancestorFolders, folderOfPage } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { ArrivedFolders } from './arrived-folders.ts';
import { attachmentFolderName, favoriteRows, listedTree, visibleRows } from '../../parts/files/tree-rows.ts';

/** The lines of the file tree, kept also while the sidebar is hidden. */
@Service()
export class FileTreeModel {
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #ui = inject(UiStateService);
  readonly #collapsed = computed((): ReadonlySet<string> => new Set(this.#settings.closedFolders()));

  // Sorting thousands of names takes longer than all the rest, so that folding a folder does without it.
  readonly #listed = computed(() => {
    const [attachmentLocation, attachmentPath] = [this.#settings.attachmentLocation(), this.#settings.attachmentPath()];
    const hidden = attachmentFolderName({ attachmentLocation, attachmentPath });
    return listedTree(this.#engine.tree(), this.#settings.sortOrder(), hidden);
  });

  readonly visibleNodes = computed(() => visibleRows(this.#listed(), this.#collapsed()));
  readonly favoriteNodes = computed(() => favoriteRows(this.#engine.tree(), this.#settings.favorites()));

  /** What the page view shows. */
  readonly openPath = computed(() => (this.#ui.mainView() === 'page' ? this.#engine.openPath() : null));
  /** The path of the row that stands for it. */
  readonly activePath = computed(() => rowPathOf(this.openPath()));

  constructor() {
    const arrived = new ArrivedFolders();
    const files = (): string[] =>
      untracked(() => [...this.#engine.pageList(), ...this.#engine.fileList().map(({ path }) => path)]);
    effect(() => {
      if (!this.#settings.loaded()) return;
      const before = untracked(this.#settings.closedFolders);
      const closed = arrived.closedOf(this.#engine.folderList(), before, files);
      if (closed && closed !== before) this.#settings.setClosedFolders(closed);
    });
    this.#engine.addPathLifecycleListener({ moved: (from, to, kind) => arrived.follow(from, to, kind) });
  }

  toggleFolder(path: string): void {
    const next = new Set(this.#collapsed());
    if (!next.delete(path)) next.add(path);
    // Those that are gone need not be remembered.
    const there = new Set(this.#engine.folderList());
    this.#settings.setClosedFolders([...next].filter((folder) => there.has(folder)));
  }

  expand(...folders: readonly string[]): void {
    if (!folders.some((folder) => this.#collapsed().has(folder))) return;
    this.#settings.setClosedFolders([...this.#collapsed()].filter((folder) => !folders.includes(folder)));
  }

  expandAncestorsOf(path: string): void {
    this.expand(...ancestorFolders(path));
  }
}

/** A folder's own page has the folder's row. */
export const rowPathOf = (path: string | null): string | null => (path && folderOfPage(path)) ?? path;
