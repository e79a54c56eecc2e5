import { Component, computed, type ElementRef, inject, input, viewChild } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { GhostInput } from '../../ui/controls/input.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import type { Described } from './described.ts';
import { InPlace } from './in-place.ts';
import type { PageFacts } from './page-facts.ts';
import { renamedPath } from './renamed-path.ts';

const GAP = 6;

/** The icon and the name of a page or folder. */
@Component({
  selector: 'cvl-name-row',
  imports: [GhostInput, IconButton, InPlace, Tooltip],
  host: { class: 'flex items-center gap-1' },
  template: `
    <button
      #button
      [cvlIconButton]="icon() ? null : 'lucideSmilePlus'"
      edge="start"
      class="text-[18px]"
      [cvlTooltip]="(icon() ? 'Change' : 'Add') + ' the ' + kind() + ' icon'"
      [attr.aria-label]="icon() ? 'Change the ' + kind() + ' icon' : 'Add a ' + kind() + ' icon'"
      (click)="pickIcon()"
    >
      {{ icon() }}
    </button>
    <input
      cvlGhostInput
      class="font-semibold"
      autocomplete="off"
      [attr.aria-label]="kind() === 'folder' ? 'Folder name' : 'Page name'"
      [cvlInPlace]="described().name"
      [cvlInPlaceCommit]="renamer()"
    />
    @if (icon()) {
      <button
        cvlIconButton="lucideX"
        small
        iconSize="12"
        edge="end"
        [cvlTooltip]="'Remove the ' + kind() + ' icon'"
        (click)="setIcon(null)"
      ></button>
    }
  `,
})
export class NameRow {
  readonly described = input.required<Described>();
  readonly facts = input.required<PageFacts>();

  readonly #engine = inject(EngineService);
  readonly #toast = inject(ToastService);
  private readonly button = viewChild.required<ElementRef<HTMLElement>>('button');
  protected readonly kind = computed((): 'folder' | 'page' => (this.described().kind === 'folder' ? 'folder' : 'page'));
  protected readonly icon = computed(() => {
    const { icon } = this.facts().frontmatter();
    return typeof icon === 'string' && icon.trim() ? icon : null;
  });

  protected readonly renamer = computed(() => {
    const [{ path }, kind] = [this.described(), this.kind()];
    return async (typed: string): Promise<boolean> => {
      const renamed = renamedPath(path, kind, typed);
      if (renamed === null || renamed === path) return false;
      return attempt({ told: this.#toast }, () =>
        kind === 'folder' ? this.#engine.renameFolder(path, renamed) : this.#engine.renamePage(path, renamed),
      );
    };
  });

  protected async pickIcon(): Promise<void> {
    const { openEmojiPicker } = await import('../../parts/editor/completions/emoji-picker.ts');
    const { left, bottom } = this.button().nativeElement.getBoundingClientRect();
    await openEmojiPicker({ x: left, y: bottom + GAP, onPick: (emoji) => this.setIcon(emoji) });
  }

  protected setIcon(icon: string | null): void {
    // Other views show the icon from the tree.
    void this.facts()
      .change(() => ({ icon }))
      .then(() => this.#engine.refreshTree());
  }
}
