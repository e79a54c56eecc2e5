import { Component, computed, inject, signal } from '@angular/core';
import type { AttentionChoice, AttentionItem } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { activityDetailSentence, activityEventLabel } from '../../app/sync/activity.ts';
import { attentionChoiceLabel, attentionFileName, syncRefusalSentence } from '../../app/sync/attention.ts';
import { attentionErrorSentence } from '../../app/sync/cloud-refusals.ts';
import { Button } from '../../ui/controls/button.ts';
import { clockLabel } from '../../ui/format/time.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { DIALOG, DialogService, injectDialog } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { ViewTabsComponent } from '../../ui/tabs/view-tabs.ts';
import { cloudChanges } from './cloud-changes.ts';
import { type KeepBoth, KeepBothDialogComponent } from './keep-both-dialog.ts';

type View = 'attention' | 'all';
interface Context {
  view?: View;
}

/** Without a view it begins with what waits for the person, if anything does. */
export const openSyncActivityLog = (dialogs: DialogService, view?: View): Promise<void> =>
  dialogs.open<void, Context>(SyncActivityDialogComponent, { size: 'md', context: { ...(view && { view }) } });

/** What is lost when the version that was put aside is deleted. */
function deletion({ reason }: AttentionItem): { title: string; body: string; confirmLabel: string } {
  if (reason !== 'binary_conflict' && reason !== 'already_in_workspace') {
    return { title: 'Delete the saved text?', body: 'The page stays as it is.', confirmLabel: 'Delete' };
  }
  const owner = reason === 'binary_conflict' ? "The other device's" : "The workspace's";
  return {
    title: 'Delete your version?',
    body: `${owner} version stays in the folder.`,
    confirmLabel: 'Delete my version',
  };
}

/** What sync did since the application started, and what waits for the person's decision. */
@Component({
  selector: 'cvl-sync-activity-dialog',
  imports: [Button, DIALOG, ViewTabsComponent],
  template: `
    <h2 cvlDialogTitle class="mb-3">Activity log</h2>
    <cvl-view-tabs
      ariaLabel="Which activity to show"
      [tabs]="tabs()"
      [value]="view()"
      (valueChange)="view.set($any($event))"
    />
    <ul
      class="mt-3 grid max-h-[55vh] grid-cols-[auto_1fr] content-start gap-x-3 overflow-y-auto"
      tabindex="0"
      [attr.aria-label]="view() === 'all' ? 'All' : 'Waiting'"
    >
      @if (view() === 'attention') {
        @for (item of items(); track item.id) {
          <li
            class="col-span-full grid grid-cols-subgrid items-baseline border-t border-border py-3 first:border-0"
            data-item
            tabindex="-1"
            [attr.aria-label]="item.path"
          >
            <time class="max-w-18 text-meta text-muted-foreground tabular-nums">{{ time(item.at) }}</time>
            <div class="min-w-0">
              <b class="font-semibold wrap-anywhere">{{ item.path }}</b>
              <p class="text-meta text-muted-foreground">{{ reason(item) }}</p>
              <div class="mt-2 flex flex-wrap gap-2">
                @for (choice of item.choices; track choice) {
                  <button
                    cvlButton
                    variant="outline"
                    size="sm"
                    [disabled]="acting() === item.id"
                    (click)="carryOut(item, choice)"
                  >
                    {{ label(item, choice) }}
                  </button>
                }
              </div>
            </div>
          </li>
        } @empty {
          <li class="col-span-full text-muted-foreground">Nothing needs your attention.</li>
        }
      } @else {
        @for (entry of entries(); track $index) {
          <li class="col-span-full grid grid-cols-subgrid items-baseline border-t border-border py-2 first:border-0">
            <time class="max-w-18 text-meta text-muted-foreground tabular-nums">{{ time(entry.at) }}</time>
            <div class="min-w-0">
              <span class="wrap-anywhere">{{ event(entry) }}{{ entry.path ? ' · ' + entry.path : '' }}</span>
              @if (detail(entry); as detail) {
                <p
                  class="text-meta"
                  [class]="
                    entry.event === 'refused' || entry.event === 'recovered'
                      ? 'text-destructive'
                      : 'text-muted-foreground'
                  "
                >
                  {{ detail }}
                </p>
              }
            </div>
          </li>
        } @empty {
          <li class="col-span-full text-muted-foreground">Nothing has synced yet this session.</li>
        }
      }
    </ul>
  `,
})
export class SyncActivityDialogComponent {
  readonly #engine = inject(EngineService);
  readonly #changes = cloudChanges(this.#engine);
  readonly #bridge = inject(BRIDGE);
  readonly #dialogs = inject(DialogService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);

  protected readonly items = this.#engine.cloudAttention;
  protected readonly entries = computed(() => this.#engine.cloudActivityLog().toReversed());
  protected readonly view = signal<View>(
    injectDialog<Context>().context.view ?? (this.items().length > 0 ? 'attention' : 'all'),
  );
  protected readonly tabs = computed(() => [
    { value: 'attention', label: `Needs attention${this.items().length > 0 ? ` (${this.items().length})` : ''}` },
    { value: 'all', label: 'All' },
  ]);
  /** The item whose choice is on its way. */
  protected readonly acting = signal<string | null>(null);

  protected readonly time = (at: string): string => clockLabel(at);
  protected readonly reason = syncRefusalSentence;
  protected readonly label = attentionChoiceLabel;
  protected readonly event = activityEventLabel;
  protected readonly detail = activityDetailSentence;

  /** Answers whether the item is dealt with. */
  protected async carryOut(item: AttentionItem, choice: AttentionChoice): Promise<boolean> {
    const { id, candidatePath } = item;
    const name = attentionFileName(item);
    switch (choice) {
      case 'keep_both':
        return (
          (await this.#dialogs.open<boolean, KeepBoth>(KeepBothDialogComponent, {
            closeButton: false,
            context: { id, name },
          })) ?? false
        );
      case 'save_copy':
        return candidatePath !== undefined && (await this.#bridge.saveFileCopy(candidatePath, name)) !== null;
      case 'review':
        await this.#compare(item);
        return false;
      case 'retry':
      case 'discard':
        return this.#attend(item, choice);
    }
  }

  async #compare(item: AttentionItem): Promise<void> {
    const { CompareDialogComponent } = await import('./compare-dialog.ts');
    const choose = (choice: AttentionChoice): Promise<boolean> => this.carryOut(item, choice);
    const size = item.content === 'bytes' ? 'lg' : 'md';
    await this.#dialogs.open(CompareDialogComponent, { size, context: { item, choose } });
  }

  async #attend(item: AttentionItem, choice: AttentionChoice): Promise<boolean> {
    const deletes = choice === 'discard' && item.kind === 'candidate';
    if (deletes && !(await this.#confirm.ask(deletion(item)))) return false;
    this.acting.set(item.id);
    try {
      await this.#changes.cloudAttend(item.id, choice);
      return true;
    } catch (error) {
      this.#toast.error(attentionErrorSentence(error));
      return false;
    } finally {
      this.acting.set(null);
    }
  }
}
