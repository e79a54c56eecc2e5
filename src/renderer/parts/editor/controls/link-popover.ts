/*
 * Shows a link's target with buttons to open, copy, edit or unlink it, and swaps them for a text
 * field while `editing` is set. `edit` copies the target into `draft`, typing changes only the
 * draft, and `save` hands it to the content's `setTarget`. `cancel` leaves the link as it was and
 * returns the focus to the editor. A read-only link keeps just the first two buttons, and an
 * autolink can be edited but not unlinked.
 */
import { afterNextRender, Component, ElementRef, inject, Injector, input, signal, viewChild } from '@angular/core';
import { Button } from '../../../ui/controls/button.ts';
import { CopyButton } from '../../../ui/controls/copy-button.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { TextInput } from '../../../ui/controls/input.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import type { LinkPopoverContent } from '../options.ts';

/** Where a link leads, with what can be done about it. */
@Component({
  selector: 'cvl-link-popover',
  imports: [Button, CopyButton, Icon, TextInput, Tooltip],
  host: { class: 'cvl-floating-bar' },
  template: `
    @let link = content();
    @if (editing()) {
      <input
        #address
        cvlInput
        aria-label="Link address"
        spellcheck="false"
        [value]="draft()"
        (input)="draft.set(address.value)"
        (keydown.enter)="$event.preventDefault(); save()"
        (keydown.escape)="cancel($event)"
      />
      <button cvlButton variant="ghost" size="sm" (mousedown)="$event.preventDefault()" (click)="save()">Save</button>
    } @else {
      <span class="cvl-link-target">{{ link.target }}</span>
      <button
        cvlButton
        variant="ghost"
        size="sm"
        cvlTooltip="Follow the link"
        (mousedown)="$event.preventDefault()"
        (click)="link.open()"
      >
        <cvl-icon name="lucideSquareArrowOutUpRight" size="12" />{{ link.kind === 'page' ? 'Open page' : 'Open' }}
      </button>
      <button
        cvlButton
        variant="ghost"
        size="sm"
        cvlTooltip="Copy the link address"
        [cvlCopyButton]="link.target"
        #copy="cvlCopyButton"
        [attr.aria-pressed]="copy.copied()"
        (mousedown)="$event.preventDefault()"
      >
        <cvl-icon [name]="copy.copied() ? 'lucideCheck' : 'lucideCopy'" size="12" />{{
          copy.copied() ? 'Copied' : 'Copy'
        }}
      </button>
      @if (!link.readOnly) {
        <button
          cvlButton
          variant="ghost"
          size="sm"
          cvlTooltip="Change where the link points"
          (mousedown)="$event.preventDefault()"
          (click)="edit()"
        >
          Edit
        </button>
        @if (!link.autolink) {
          <button
            cvlButton
            variant="ghost"
            size="sm"
            cvlTooltip="Remove the link, keep the text"
            (mousedown)="$event.preventDefault()"
            (click)="link.unlink()"
          >
            Unlink
          </button>
        }
      }
    }
  `,
})
export class LinkPopover {
  readonly content = input.required<LinkPopoverContent>();
  protected readonly editing = signal(false);
  protected readonly draft = signal('');
  /**
   * Undefined unless the field is drawn, since it stands in the `editing` branch of the template.
   */
  private readonly address = viewChild<ElementRef<HTMLInputElement>>('address');
  /**
   * `edit` runs from a click, outside an injection context, so `afterNextRender` has to be given
   * an injector.
   */
  readonly #injector = inject(Injector);

  protected edit(): void {
    this.draft.set(this.content().target);
    this.editing.set(true);
    // The field does not exist until the template has been drawn again, so focusing it right here
    // would find nothing.
    afterNextRender(
      () => {
        const address = this.address()?.nativeElement;
        address?.focus();
        address?.select();
      },
      { injector: this.#injector },
    );
  }

  /**
   * Hands over the draft exactly as typed, even when it is empty or unchanged.
   */
  protected save(): void {
    this.editing.set(false);
    this.content().setTarget(this.draft());
  }

  protected cancel(event: Event): void {
    event.preventDefault();
    // Keeps Escape from handlers further up, which would otherwise act on the same key.
    event.stopPropagation();
    this.editing.set(false);
    // The focused field is about to leave the page, and the focus would be lost with it.
    this.content().focusEditor();
  }
}
