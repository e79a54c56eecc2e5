import { Component, inject, signal } from '@angular/core';
import { Button } from '../ui/controls/button.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { type ConfirmOptions, ConfirmService } from '../ui/overlays/confirm.ts';
import { DIALOG } from '../ui/overlays/dialog.ts';
import { TextInput } from '../ui/controls/input.ts';
import { MENU } from '../ui/overlays/menu.ts';
import { Popover } from '../ui/overlays/popover.ts';
import { Progress } from '../ui/status/progress.ts';
import { Toaster, ToastService } from '../ui/overlays/toast.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';

@Component({
  selector: 'cvl-gallery-layers',
  imports: [Button, DIALOG, IconButton, MENU, Popover, Progress, TextInput, Toaster, Tooltip],
  host: { class: 'flex flex-wrap items-center gap-3' },
  template: `
    <button cvlButton variant="outline" [cvlMenuTrigger]="file">File menu</button>
    <ng-template #file>
      <div cvlMenu>
        <button cvlMenuItem icon="lucidePencil" keys="F2" (chosen)="last.set('Rename')">Rename</button>
        <button cvlMenuItem icon="lucideFolder" keys="⌘⇧M" (chosen)="last.set('Move to')">Move to…</button>
        <button cvlMenuItem icon="lucideCopy" disabled>Duplicate</button>
        <hr />
        <button cvlMenuItem icon="lucideTrash2" variant="destructive" (chosen)="trash()">Move to trash</button>
      </div>
    </ng-template>

    <button cvlIconButton="lucideList" cvlTooltip="Application menu" [cvlMenuTrigger]="main"></button>
    <ng-template #main>
      <div cvlMenu>
        <button cvlMenuItem [cvlMenuTrigger]="edit">Edit</button>
        <button cvlMenuItem [cvlMenuTrigger]="view">View</button>
        <button cvlMenuItem (chosen)="last.set('Help')">Help</button>
      </div>
    </ng-template>
    <ng-template #edit>
      <div cvlMenu><button cvlMenuItem keys="⌘Z" (chosen)="last.set('Undo')">Undo</button></div>
    </ng-template>
    <ng-template #view>
      <div cvlMenu>
        <button cvlMenuCheckbox keys="⌘\\" [checked]="sidebar()" (chosen)="sidebar.set(!sidebar())">Sidebar</button>
        <hr />
        <div cvlMenuGroup="Mode" quiet>
          @for (name of modes; track name) {
            <button cvlMenuRadio [checked]="mode() === name" (chosen)="mode.set(name)">{{ name }}</button>
          }
        </div>
        <hr />
        <button cvlMenuItem disabled keys="⌘⌥→">Go Forward</button>
      </div>
    </ng-template>

    <button cvlButton variant="outline" [cvlContextMenu]="file">Right click here</button>

    <button cvlIconButton="lucideSearch" cvlTooltip="Search" cvlTooltipKeys="⌘⇧F"></button>
    <button cvlIconButton="lucideInbox" cvlTooltip="Inbox" aria-label="Inbox, 3 waiting"></button>

    <button cvlButton variant="outline" [cvlPopover]="context" cvlPopoverLabel="Context window">Context window</button>
    <ng-template #context>
      <div class="flex justify-between"><b>Context window</b><span class="tabular-nums">18%</span></div>
      <cvl-progress class="mt-2.5 mb-2" [value]="18" aria-label="Context used" />
      <p class="text-meta text-muted-foreground">36k of 200k · Meridian 3</p>
      <button cvlButton variant="outline" class="mt-2.5 w-full">Summarize earlier messages</button>
    </ng-template>

    <button
      cvlButton
      variant="outline"
      (click)="
        ask({ title: 'Restore the page to this version?', body: restore, confirmLabel: 'Restore', destructive: false })
      "
    >
      Question
    </button>
    <button cvlButton variant="destructive" (click)="remove()">Delete…</button>
    <button cvlButton variant="outline" (click)="form.set(true)">Form</button>
    <ng-template [cvlDialog]="form" (closed)="form.set(false)" size="md">
      <h2 cvlDialogTitle>New workspace</h2>
      <input cvlInput class="mt-2" aria-label="Name" placeholder="Name" />
      <footer cvlPlainFooter>
        <button cvlButton variant="outline" (click)="form.set(false)">Cancel</button>
        <button cvlButton [cvlMenuTrigger]="file" cvlMenuAlign="end">Create…</button>
      </footer>
    </ng-template>

    <button cvlButton variant="outline" (click)="toasts.success('Copied')">Success</button>
    <button cvlButton variant="outline" (click)="toasts.error('The workspace engine stopped.', reopen)">Failure</button>
    <cvl-toaster />
    <output class="text-muted-foreground">{{ last() }}</output>
  `,
})
export class LayersSection {
  protected readonly toasts = inject(ToastService);
  protected readonly modes = ['Write', 'Source', 'Read'];
  protected readonly mode = signal('Write');
  protected readonly sidebar = signal(true);
  protected readonly form = signal(false);
  protected readonly last = signal('Nothing chosen');
  protected readonly restore = 'The current text becomes a new history entry, so nothing is lost.';
  protected readonly reopen = { label: 'Reopen', run: (): void => this.last.set('Reopened') };
  readonly #confirm = inject(ConfirmService);

  protected async ask(question: ConfirmOptions): Promise<void> {
    this.last.set((await this.#confirm.ask(question)) ? 'Yes' : 'No');
  }

  protected trash(): void {
    void this.ask({ title: 'Move “Launch plan” to the trash?', confirmLabel: 'Move to trash' });
  }

  protected async remove(): Promise<void> {
    const checkbox = { label: 'Delete its files too' };
    const body = 'Agents lose it as well.\nThis cannot be undone.';
    const answer = await this.#confirm.askWithCheckbox({
      title: 'Delete the workspace?',
      body,
      confirmLabel: 'Delete',
      checkbox,
    });
    this.last.set(JSON.stringify(answer));
  }
}
