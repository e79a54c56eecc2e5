import { booleanAttribute, Component, input, numberAttribute } from '@angular/core';
import { Icon } from '../icons/icon.ts';
import { AnyButton, type ButtonVariant } from './button.ts';

/** A quiet button that is an icon alone, so its tooltip is its name. It stays marked while `aria-pressed` is true. */
@Component({
  selector: 'button[cvlIconButton]',
  imports: [Icon],
  host: { '[attr.data-size]': "small() ? 'icon-xs' : 'icon'" },
  template: `
    @if (icon(); as icon) {
      <cvl-icon [name]="icon" [size]="iconSize() ?? (small() ? 14 : 16)" />
    }
    <ng-content />
  `,
})
export class IconButton extends AnyButton {
  /** Without one, the button shows what is inside it. */
  readonly icon = input.required<string | null | undefined>({ alias: 'cvlIconButton' });
  readonly iconSize = input(undefined, { transform: numberAttribute });
  readonly small = input(false, { transform: booleanAttribute });
  override readonly variant = input<ButtonVariant>('ghost');
}
