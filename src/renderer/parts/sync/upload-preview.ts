/*
 * Shows a dialog that compares this folder with a cloud workspace and connects them once nothing
 * blocks it. The preview is fetched as the dialog opens, and the summary, the lines and the
 * Connect button are all derived from it. Renaming a skipped item fetches the preview again, so a
 * conflict that is solved can free the button. Loading, renaming and connecting share one refusal
 * signal, which the template shows as an error note. The dialog answers with the sync status after
 * connecting, with a wish to pick another workspace, or with nothing on Cancel.
 */
import { Component, computed, inject, signal } from '@angular/core';
import {
  type CloudSyncStatus,
  folderName,
  isPagePath,
  parentPathOf,
  type SkippedItem,
  toDiskPath,
  toPublicPath,
  type UploadPreview,
} from '@corvelane/protocol';
import { classifyFile } from '@corvelane/protocol/model/paths/file-kinds';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import {
  alsoInWorkspaceLine,
  syncFileProblemSentence,
  uploadDefinitionsLine,
  uploadFits,
  uploadStorageLine,
  uploadSummarySentence,
} from '../../app/sync/upload.ts';
import { Button } from '../../ui/controls/button.ts';
import { type FileKind, nodeIcon } from '../../ui/format/files.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { DIALOG, type DialogService, holdDialogWhile, injectDialog } from '../../ui/overlays/dialog.ts';
import { Note } from '../../ui/status/note.ts';
import { Progress } from '../../ui/status/progress.ts';
import { cloudChanges } from './cloud-changes.ts';

interface Context {
  workspaceId: string;
  workspaceName: string;
  /** The cloud workspace was made a moment ago, for this folder. */
  fresh?: boolean;
  /**
   * Adds the button that closes the dialog with 'pick_existing'. Nothing is connected then, and
   * the choice of another workspace is left to the caller.
   */
  offerExisting?: boolean;
  /**
   * Stops a folder that has content from being connected, see isKeptOut.
   */
  mayOnlyRead?: boolean;
}
/** Nothing when the folder shall stay as it is. */
type Answer = CloudSyncStatus | 'pick_existing';

/**
 * Resolves with undefined after Cancel, which closes without a value, so callers have to tell that
 * apart from the two real answers.
 */
export const openUploadPreview = (dialogs: DialogService, context: Context): Promise<Answer | undefined> =>
  dialogs.open<Answer, Context>(UploadPreviewDialogComponent, { size: 'md', closeButton: false, context });

/** Says what of this folder goes to a cloud workspace and what stays here, and then connects the two. */
@Component({
  selector: 'cvl-upload-preview-dialog',
  imports: [Button, DIALOG, Icon, Note, Panel, Progress],
  template: `
    <h2 cvlDialogTitle>{{ fresh ? 'Sync' : 'Connect to' }} {{ context.workspaceName }}</h2>
    @if (preview(); as preview) {
      <p class="mt-2 mb-3 font-medium text-foreground">{{ summary(preview) }}</p>
      <ul class="grid gap-2 text-muted-foreground">
        @for (line of lines(); track line.icon) {
          <li class="flex items-center gap-2" [class.text-warning]="line.warns">
            <cvl-icon [name]="line.icon" size="14" />{{ line.text }}
          </li>
        }
      </ul>
      @if (preview.skipped.length > 0) {
        <section cvlPanel class="mt-4">
          <h3 class="font-semibold">Won't upload</h3>
          <ul class="max-h-56 overflow-y-auto" tabindex="0" aria-label="Won't upload">
            @for (item of preview.skipped; track item.path) {
              <li class="flex items-center gap-3 border-t border-border py-2 first:border-0">
                <cvl-icon class="text-muted-foreground" [name]="icon(item)" size="14" />
                <span class="min-w-0 grow">
                  <span class="block truncate font-medium" [title]="item.path">{{ name(item.path) }}</span>
                  <span class="cvl-hint">{{ problem(item) }}</span>
                </span>
                @if (item.suggestion; as suggestion) {
                  <button cvlButton variant="outline" size="sm" [disabled]="busy()" (click)="rename(item)">
                    Rename to {{ suggestion }}
                  </button>
                }
              </li>
            }
          </ul>
        </section>
      }
    } @else if (!refusal()) {
      <p role="status">Checking the folder…</p>
    }
    @if (isKeptOut()) {
      <p cvlNote="warning" class="mt-4">
        You can only read this workspace, so nothing from this folder can go there. Open it from the cloud in a folder
        of its own instead.
      </p>
    }
    @if (refusal(); as refusal) {
      <p cvlNote="error" class="mt-4">{{ refusal }}</p>
    }
    @if (connecting()) {
      <cvl-progress class="mt-4" aria-label="Connecting" />
    }
    <footer cvlPlainFooter>
      @if (context.offerExisting) {
        <button
          cvlButton
          variant="ghost"
          edge="start"
          class="me-auto text-primary"
          [disabled]="busy()"
          (click)="dialog.close('pick_existing')"
        >
          Connect to an existing workspace instead
        </button>
      }
      <button cvlButton variant="outline" [disabled]="busy()" (click)="dialog.close()">Cancel</button>
      <button cvlButton [disabled]="!canGo()" (click)="go()">{{ fresh ? 'Start syncing' : 'Connect' }}</button>
    </footer>
  `,
})
export class UploadPreviewDialogComponent {
  /**
   * These fields read one another while they are set up: context comes from dialog, fresh from
   * context, and the cloud calls from the engine. Their order has to stay.
   */
  protected readonly dialog = injectDialog<Context, Answer>();
  protected readonly context = this.dialog.context;
  protected readonly fresh = this.context.fresh;
  readonly #engine = inject(EngineService);
  readonly #changes = cloudChanges(this.#engine);

  /**
   * Null until the first preview has arrived. Until then the template says that the folder is
   * being checked, unless there is a refusal to show, and canGo is false.
   */
  protected readonly preview = signal<UploadPreview | null>(null);
  protected readonly refusal = signal<string | null>(null);
  protected readonly renaming = signal(false);
  protected readonly connecting = signal(false);
  /**
   * Locks every button of the dialog during a rename or a connect, so that the two cannot overlap.
   */
  protected readonly busy = computed(() => this.renaming() || this.connecting());
  /**
   * With read access only, a single item is enough to block: 0 pages, 0 canvases, 0 files and 1
   * folder add up to 1, which is more than 0. An empty folder adds up to 0 and may still be
   * connected, as it has nothing to send.
   */
  protected readonly isKeptOut = computed(() => {
    const preview = this.preview();
    if (!preview || !this.context.mayOnlyRead) return false;
    return preview.pages + preview.canvases + preview.files + preview.folders > 0;
  });
  /**
   * Most skipped items do not stand in the way, they just stay here. Only the reason
   * 'taken_in_workspace' blocks, and one such item among many is enough. With nothing skipped,
   * every() is true and the other conditions decide.
   */
  protected readonly canGo = computed(() => {
    const preview = this.preview();
    if (!preview || this.busy() || !uploadFits(preview) || this.isKeptOut()) return false;
    return preview.skipped.every(({ reason }) => reason !== 'taken_in_workspace');
  });

  /**
   * The template can call only what the class holds, so imported functions are kept as fields,
   * here and below.
   */
  protected readonly summary = uploadSummarySentence;
  /**
   * A line whose text is null is filtered out at the end: with alsoInWorkspace at 0 the copy line
   * goes, and in a workspace that is not fresh the lock line goes. The template tracks lines by
   * icon, so each needs an icon of its own. The storage line turns to a warning under the same
   * uploadFits test that blocks canGo.
   */
  protected readonly lines = computed(() => {
    const preview = this.preview();
    if (!preview) return [];
    const { definitions, alsoInWorkspace } = preview;
    return [
      { icon: 'lucideUsers', text: uploadDefinitionsLine(definitions) },
      { icon: 'lucideCopy', text: alsoInWorkspace > 0 ? alsoInWorkspaceLine(alsoInWorkspace) : null },
      // Others may have been let into one that is older.
      { icon: 'lucideLock', text: this.fresh ? 'Only you can see this workspace.' : null },
      { icon: 'lucideDatabase', text: uploadStorageLine(preview), warns: !uploadFits(preview) },
      { icon: 'lucideMessageCircle', text: 'Your chats and agent memory are not shared with teammates.' },
    ].filter(({ text }) => text !== null);
  });
  protected readonly name = folderName;
  protected readonly problem = syncFileProblemSentence;

  constructor() {
    // The folder already follows the workspace while its first files travel.
    holdDialogWhile(this.connecting);
    void this.#load();
  }

  /**
   * Folders are settled first, by their flag, so that a path is tested for being a page or sorted
   * by file type only when it belongs to a file.
   */
  protected icon({ path, folder }: SkippedItem): string {
    if (folder) return nodeIcon({ kind: 'directory' });
    return nodeIcon(isPagePath(path) ? { kind: 'page' } : { kind: 'file', fileType: classifyFile(path) as FileKind });
  }

  /**
   * The signal is set only after the answer is there. If a later load fails, the preview that was
   * shown before stays in place.
   */
  async #load(): Promise<void> {
    await attempt({ told: this.refusal }, async () =>
      this.preview.set(await this.#changes.cloudPreview(this.context.workspaceId)),
    );
  }

  /**
   * Puts the suggested name beside the old one: with a parent that is Notes on disk and the
   * suggestion b.csv, toPublicPath gets Notes/b.csv. The parent is turned into a disk path first
   * and the result back into a public one, since the engine is given public paths on both sides.
   */
  protected async rename({ path, folder, suggestion }: SkippedItem): Promise<void> {
    // A name in a root folder has no parent on this side of its scheme, but has one on disk.
    const to = suggestion && toPublicPath(`${toDiskPath(parentPathOf(path))}/${suggestion}`);
    // Covers an item without a suggestion as well as a new path that comes out empty.
    if (!to) return;
    await attempt({ told: this.refusal, busy: this.renaming }, async () => {
      // Folders, pages and other files each have their own rename in the engine. The folder flag
      // is asked first, as in icon.
      if (folder) await this.#engine.renameFolder(path, to);
      else await (isPagePath(path) ? this.#engine.renamePage(path, to) : this.#engine.renameFile(path, to));
      // The skipped list and the counts are out of date after a rename. Waiting for the new
      // preview here keeps it within the same attempt as the rename.
      await this.#load();
    });
  }

  /**
   * Asks canGo again instead of relying on the disabled button alone.
   */
  protected async go(): Promise<void> {
    if (!this.canGo()) return;
    await attempt({ told: this.refusal, busy: this.connecting }, async () => {
      const { workspaceId, workspaceName } = this.context;
      // The dialog closes only when cloudConnect has resolved, and its status becomes the answer.
      // If it rejects, close is not reached and the dialog stays open for another try.
      this.dialog.close(await this.#changes.cloudConnect(workspaceId, workspaceName));
    });
  }
}
