import { computed, inject, Service } from '@angular/core';
import { folderPagePath } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { syncFileProblemSentence } from '../../app/sync/upload.ts';
import { ClockService } from '../../ui/behaviour/clock.ts';
import type { TreeRow } from '../../parts/files/tree-rows.ts';
import { folderMarks, type UnreadMark, unreadMarks } from './unread-marks.ts';

/** Says why an item stays on this device. */
export interface UnsyncedMark {
  tooltip: string;
  /** A name that could be synced. */
  suggestion: string | null;
}

/** What the rows of the file tree say besides their names. */
@Service()
export class TreeMarks {
  readonly #engine = inject(EngineService);
  readonly #clock = inject(ClockService);

  readonly #unread = computed(() => unreadMarks(this.#engine.unread(), this.#engine.personas(), this.#clock.minute()));
  readonly #inFolders = computed(() => folderMarks(this.#engine.unread(), this.#unread()));
  readonly #unsynced = computed(
    () =>
      new Map(
        this.#engine
          .cloudSyncStatus()
          ?.unsynced.map((item): [string, UnsyncedMark] => [
            item.path,
            { tooltip: syncFileProblemSentence(item), suggestion: item.suggestion ?? null },
          ]),
      ),
  );

  unreadMark({ kind, path }: TreeRow): UnreadMark | undefined {
    return kind === 'file' ? undefined : this.#unread().get(kind === 'page' ? path : folderPagePath(path));
  }

  /** For a collapsed folder: that something inside it is unread. */
  folderMark(row: TreeRow): UnreadMark | undefined {
    return row.collapsed && !this.unreadMark(row) ? this.#inFolders().get(row.path) : undefined;
  }

  unsyncedMark({ path }: TreeRow): UnsyncedMark | undefined {
    return this.#unsynced().get(path);
  }
}
