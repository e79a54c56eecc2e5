import { Component, computed, signal } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';
import { Checkbox, Choice } from '../../ui/controls/choices.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';

export interface ExcludedFolders {
  /** The folders that can be left out, in their order. */
  folders: readonly string[];
  excluded: readonly string[];
}

/** Picks the folders that this device leaves out. */
@Component({
  selector: 'cvl-excluded-folders-dialog',
  imports: [Button, Checkbox, Choice, DIALOG, TextInput],
  template: `
    <h2 cvlDialogTitle>Excluded folders</h2>
    <input
      cvlInput
      type="search"
      class="my-3 w-full"
      placeholder="Filter folders"
      aria-label="Filter folders"
      [value]="filter()"
      (input)="filter.set($any($event.target).value)"
    />
    <div class="max-h-[50vh] overflow-y-auto" tabindex="0" role="group" aria-label="Folders">
      @for (folder of shown(); track folder) {
        <label cvlChoice [style.margin-inline-start.rem]="depth(folder)">
          <input type="checkbox" cvlCheckbox [checked]="chosen().has(folder)" (change)="toggle(folder)" />
          <span class="wrap-anywhere">{{ folder }}</span>
        </label>
      } @empty {
        <p role="status">No folders match.</p>
      }
    </div>
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Cancel</button>
      <button cvlButton (click)="done()">Done</button>
    </footer>
  `,
})
export class ExcludedFoldersDialogComponent {
  protected readonly dialog = injectDialog<ExcludedFolders, string[]>();
  readonly #folders = this.dialog.context.folders;
  protected readonly filter = signal('');
  protected readonly chosen = signal<ReadonlySet<string>>(new Set(this.dialog.context.excluded));
  protected readonly shown = computed(() => {
    const wanted = this.filter().trim().toLowerCase();
    return this.#folders.filter((folder) => folder.toLowerCase().includes(wanted));
  });

  protected depth(folder: string): number {
    return folder.split('/').length - 1;
  }

  protected toggle(folder: string): void {
    const chosen = new Set(this.chosen());
    if (!chosen.delete(folder)) chosen.add(folder);
    this.chosen.set(chosen);
  }

  protected done(): void {
    this.dialog.close(this.#folders.filter((folder) => this.chosen().has(folder)));
  }
}
