import { DatePipe } from '@angular/common';
import { Component, computed, inject, signal } from '@angular/core';
import { documentBasename, folderName, parentPathOf, schemeRelative, type TrashEntry } from '@corvelane/protocol';
import { EngineService } from '../app/engine/engine-service.ts';
import { liveRead } from '../app/engine/live-read.ts';
import { attempt } from '../app/errors/attempt.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { cloudOutcomeSentence } from '../app/sync/cloud-refusals.ts';
import { Button } from '../ui/controls/button.ts';
import { counted } from '../ui/format/counted.ts';
import { ConfirmService } from '../ui/overlays/confirm.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { Icon } from '../ui/icons/icon.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { ToastService } from '../ui/overlays/toast.ts';
import { VirtualRows } from '../ui/behaviour/virtual-rows.ts';
import { type GoneFolder, goneFolders } from './gone-folders.ts';

const items = (count: number): string => counted(count, 'item');

const ICONS = { page: 'lucideFileText', file: 'lucideFile', folder: 'lucideFolder' };

/** One thing that can be restored, or a folder with all that went with it. */
interface Row {
  id: string;
  icon: string;
  name: string;
  entry?: TrashEntry;
  folder?: GoneFolder;
  note?: string;
}
const folderRow = (folder: GoneFolder): Row => ({
  id: `folder:${folder.path}`,
  icon: ICONS.folder,
  name: folderName(folder.path),
  folder,
  note: `The folder with ${items(folder.entries.length)}`,
});

/** What was deleted from the workspace, on this device or another, until the trash is emptied. */
@Component({
  selector: 'cvl-trash',
  imports: [Button, DatePipe, EmptyState, Icon, PageShell, VirtualRows],
  template: `
    <div cvlPageShell>
      <header class="flex items-start gap-6">
        <div class="grow">
          <h1 class="flex items-center gap-2 font-heading text-heading font-semibold tracking-tight">
            <cvl-icon name="lucideTrash2" class="text-muted-foreground" />Trash
          </h1>
          @if (trash().length) {
            <p class="text-muted-foreground">Restore files or delete them permanently.</p>
          }
        </div>
        @if (trash().length) {
          <button cvlButton variant="destructive" (click)="empty()">Empty trash</button>
        }
      </header>
      @if (trash().length) {
        <ul #list="cvlVirtualRows" [cvlVirtualRows]="rows().length" rowHeight="48">
          @for (line of list.shownOf(rows()); track line.item.id) {
            @let row = line.item;
            <li class="cvl-line-item h-12" [style.top.px]="list.topOf(line.index)">
              <cvl-icon [name]="row.icon" size="14" />
              <span class="grid min-w-0 grow">
                <b class="truncate">{{ row.name }}</b>
                <span class="cvl-meta truncate">
                  @if (row.entry; as entry) {
                    {{ folderOf(entry.originalPath) }} ·
                    @if (entry.deletedBy) {
                      deleted by {{ entry.deletedBy }} ·
                    }
                    {{ entry.deletedAt | date: 'medium' }}
                  } @else {
                    {{ row.note }}
                  }
                </span>
              </span>
              <button
                cvlButton
                variant="outline"
                size="sm"
                [attr.aria-label]="'Restore ' + row.name"
                [disabled]="busy() === row.id"
                (click)="restore(row)"
              >
                <cvl-icon name="lucideRotateCcw" size="12" />{{ busy() === row.id ? 'Restoring…' : 'Restore' }}
              </button>
            </li>
          }
        </ul>
      } @else {
        <div cvlEmptyState class="h-auto grow"><cvl-icon name="lucideTrash2" size="24" />The trash is empty.</div>
      }
    </div>
  `,
})
export class TrashComponent {
  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);

  protected readonly trash = this.#engine.trash;
  protected readonly rows = computed((): readonly Row[] => {
    const folders = goneFolders(this.trash(), this.#engine.folderList());
    return this.trash().flatMap((entry) => {
      const { id, originalPath, kind = 'file' } = entry;
      const row = { id, entry, icon: ICONS[kind], name: documentBasename(originalPath) };
      const folder = folders.get(id);
      return folder ? [folderRow(folder), row] : [row];
    });
  });
  /** The row that is being restored. */
  protected readonly busy = signal<string | null>(null);

  constructor() {
    // Other devices delete and restore as well.
    liveRead(() => this.#engine.refreshTrash(), ['tree.changed']);
  }

  protected folderOf(path: string): string {
    const folder = parentPathOf(path);
    return schemeRelative(folder) ? folder : 'Workspace root';
  }

  protected async restore({ id, entry, folder }: Row): Promise<void> {
    this.busy.set(id);
    await attempt({ told: this.#toast }, async () => {
      if (folder) await this.#restoreFolder(folder);
      else if (entry) await (entry.held === 'device' ? this.#restoreHere(entry) : this.#restoreFromCloud(entry));
    });
    if (this.busy() === id) this.busy.set(null);
  }

  async #restoreFolder({ path, entries }: GoneFolder): Promise<void> {
    await this.#engine.restoreAllFromTrash(entries.map(({ id }) => id));
    this.#toast.success(`Restored to ${path}`);
    await this.#ui.open(path);
  }

  async #restoreHere({ id }: TrashEntry): Promise<void> {
    const path = await this.#engine.restoreFromTrash(id);
    this.#toast.success(`Restored to ${path}`);
    await this.#ui.open(path);
  }

  /** The item itself comes with a later sync. */
  async #restoreFromCloud({ id, originalPath }: TrashEntry): Promise<void> {
    const answer = await this.#engine.restoreFromCloudTrash(id);
    if ('restored' in answer) this.#toast.success(`Restored to ${originalPath}`);
    else if ('folderFirst' in answer) this.#toast.error(`Restore the folder ${answer.folderFirst} first.`);
    else this.#toast.error(cloudOutcomeSentence(answer));
  }

  /** Deletes only what the person was shown. */
  protected async empty(): Promise<void> {
    const ids = this.trash().map(({ id }) => id);
    if (!ids.length) return;
    const isShared = Boolean(this.#engine.cloudSyncStatus()?.workspaceId);
    const agreed = await this.#confirm.ask({
      title: `Delete ${items(ids.length)} for good?`,
      body: `This cannot be undone.${isShared ? ' This deletes them for everyone in the workspace.' : ''}`,
      confirmLabel: 'Delete for good',
    });
    if (!agreed) return;
    await attempt({ told: this.#toast }, async () => {
      this.#toast.success(`Deleted ${items(await this.#engine.emptyTrash(ids))} for good.`);
    });
  }
}
