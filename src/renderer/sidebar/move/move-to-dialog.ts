import { Component, computed, inject, linkedSignal, viewChild } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { KeyboardNav } from '../../ui/overlays/command.ts';
import { DIALOG } from '../../ui/overlays/dialog.ts';
import { fuzzyFilter } from '../../ui/behaviour/fuzzy-filter.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { DOWN, placeAfter } from '../../ui/behaviour/roving.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { VirtualRows } from '../../ui/behaviour/virtual-rows.ts';
import { moveItemInto } from './move-item.ts';
import { type MoveTarget, moveTargets } from './move-targets.ts';

/** Finds the folder that a page, file or folder is to move to. */
@Component({
  selector: 'cvl-move-to-dialog',
  imports: [DIALOG, Icon, KeyboardNav, VirtualRows],
  template: `
    <ng-template [cvlDialog]="request" label="Move to" size="md" flush [closeButton]="false" (closed)="close()">
      <div class="cvl-command" cvlKeyboardNav>
        <div class="cvl-command-bar">
          <cvl-icon name="lucideFolderInput" />
          <input
            #field
            class="cvl-command-input"
            role="combobox"
            aria-autocomplete="list"
            aria-expanded="true"
            aria-controls="cvl-move-targets"
            [attr.aria-activedescendant]="targets().length ? 'cvl-move-target-' + active() : null"
            [attr.aria-label]="placeholder()"
            [placeholder]="placeholder()"
            (input)="query.set(field.value)"
            (keydown)="onKey($event)"
          />
        </div>
        <div class="cvl-command-list cvl-scroll" role="listbox" aria-label="Folders" id="cvl-move-targets">
          <div
            #list="cvlVirtualRows"
            role="presentation"
            rowHeight="30"
            [cvlVirtualRows]="targets().length"
            [kept]="[active()]"
          >
            @for (line of list.shownOf(targets()); track line.item.path) {
              @let index = line.index;
              @let target = line.item;
              <div
                class="cvl-menu-item"
                role="option"
                [id]="'cvl-move-target-' + index"
                [style.top.px]="list.topOf(index)"
                [style.padding-inline-start.px]="8 + 14 * target.depth"
                [attr.aria-selected]="index === active()"
                [attr.aria-disabled]="target.isCurrent || null"
                [attr.data-active]="index === active() || null"
                (pointermove)="active.set(index)"
                (click)="select(target)"
              >
                <cvl-icon [name]="target.path ? 'lucideFolder' : 'lucideHouse'" size="14" />
                <span class="shrink-0">{{ target.title }}</span>
                <span class="cvl-meta cvl-label text-end">{{ target.isCurrent ? 'current' : target.path }}</span>
              </div>
            }
          </div>
          @if (!targets().length) {
            <p class="px-2.5 py-1 text-muted-foreground">No matching folders</p>
          }
        </div>
        <p class="px-4.5 py-2 text-meta text-muted-foreground" aria-hidden="true">↑↓ navigate · ↵ select · Esc close</p>
      </div>
    </ng-template>
  `,
})
export class MoveToDialogComponent {
  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #toast = inject(ToastService);
  private readonly list = viewChild(VirtualRows);

  protected readonly request = this.#ui.moveRequest;
  /** Empty each time the dialog opens. */
  protected readonly query = linkedSignal({ source: this.request, computation: () => '' });
  protected readonly placeholder = computed(() => `Move “${this.request()?.name}” to…`);
  readonly #all = computed(() => {
    const request = this.request();
    return request ? moveTargets(request, this.#engine.folderTree(), this.#engine.workspaceName()) : [];
  });
  protected readonly targets = computed(() =>
    fuzzyFilter(
      this.#all(),
      this.query(),
      ({ title }) => title,
      ({ path }) => path,
    ),
  );
  protected readonly active = linkedSignal(() =>
    Math.max(
      0,
      this.targets().findIndex(({ isCurrent }) => !isCurrent),
    ),
  );

  protected close(): void {
    this.request.set(null);
  }

  protected onKey(event: KeyboardEvent): void {
    const target = this.targets()[this.active()];
    if (event.key === 'Enter' && !event.isComposing && target) void this.select(target);
    else if (DOWN.includes(event.key)) this.#go(placeAfter(event.key, this.active(), this.targets().length, DOWN));
    else return;
    event.preventDefault();
  }

  /** The dialog does not wait for the move. */
  protected async select({ path, isCurrent }: MoveTarget): Promise<void> {
    const item = this.request();
    if (!item || isCurrent) return;
    this.close();
    await moveItemInto(this.#engine, this.#toast, item, path);
  }

  #go(place: number | undefined): void {
    if (place === undefined) return;
    this.active.set(place);
    this.list()?.reveal(place);
  }
}
