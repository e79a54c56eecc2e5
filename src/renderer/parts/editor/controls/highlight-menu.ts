/*
 * Offers the highlight colours and a way to remove a highlight, as a template that another
 * component's menu trigger opens. The set in `active` decides which choice is checked and whether
 * removal is enabled. A choice leaves through one of two outputs, a microtask after the click is
 * handled.
 */
import { Component, input, output, type TemplateRef, viewChild } from '@angular/core';
import { HIGHLIGHT_COLORS, type HighlightColor } from '@corvelane/protocol/model/pages/highlights';
import { MENU } from '../../../ui/overlays/menu.ts';

interface Choice {
  /**
   * Null stands for the default colour, which has no name of its own.
   */
  readonly color: HighlightColor | null;
  readonly label: string;
  /**
   * Has to be spelled as in the `active` set, or the choice is never checked.
   */
  readonly key: string;
  readonly swatch: string;
}

/**
 * A colour named `red` would get the label `Red`, the key `highlight:red` and the swatch
 * `var(--cvl-highlight-red)`.
 */
const CHOICES: readonly Choice[] = [
  { color: null, label: 'Default', key: 'highlight:default', swatch: 'var(--cvl-highlight-bg)' },
  ...HIGHLIGHT_COLORS.map(({ name }) => ({
    color: name,
    label: name.charAt(0).toUpperCase() + name.slice(1),
    key: `highlight:${name}`,
    swatch: `var(--cvl-highlight-${name})`,
  })),
];

/** The colours of a highlight, as the menu of a button: `[cvlMenuTrigger]="colours.menu()"`. */
@Component({
  selector: 'cvl-highlight-menu',
  imports: [MENU],
  template: `
    <ng-template #menu>
      <div cvlMenu class="cvl-highlight-menu">
        <div cvlMenuGroup="Highlight colour" quiet>
          @for (choice of choices; track choice.key) {
            <button cvlMenuRadio [checked]="active().has(choice.key)" (chosen)="afterwards(picked, choice.color)">
              <span class="cvl-swatch" [style.background]="choice.swatch"></span>{{ choice.label }}
            </button>
          }
        </div>
        <hr />
        <button
          cvlMenuItem
          icon="lucideEraser"
          [disabled]="!active().has('highlight')"
          (chosen)="afterwards(removed, undefined)"
        >
          Remove highlight
        </button>
      </div>
    </ng-template>
  `,
})
export class HighlightMenu {
  readonly active = input.required<ReadonlySet<string>>();
  readonly picked = output<HighlightColor | null>();
  readonly removed = output();
  readonly menu = viewChild.required<TemplateRef<unknown>>('menu');
  protected readonly choices = CHOICES;

  /** Once the menu has closed and given the focus back, so that the editor can have it. */
  protected afterwards<Value>(chosen: { emit(value: Value): void }, value: Value): void {
    // Both outputs fit the `emit` shape; `removed` carries no value, so the template passes
    // undefined.
    queueMicrotask(() => chosen.emit(value));
  }
}
