import { booleanAttribute, Component, input, output } from '@angular/core';

let groups = 0;

/** Two to four words side by side, of which one always holds. For on and off there is a switch. */
@Component({
  selector: 'cvl-segments',
  host: { class: 'cvl-segments', role: 'radiogroup', '[attr.aria-label]': 'label()' },
  template: `
    @for (option of options(); track option.value) {
      <label>
        <input
          type="radio"
          [name]="group"
          [checked]="option.value === value()"
          [disabled]="disabled()"
          (change)="valueChange.emit(option.value)"
        />{{ option.label }}
      </label>
    }
  `,
})
export class Segments<T extends string> {
  readonly options = input.required<readonly { value: T; label: string }[]>();
  readonly value = input.required<T>();
  readonly label = input.required<string>();
  readonly disabled = input(false, { transform: booleanAttribute });
  readonly valueChange = output<T>();
  protected readonly group = `cvl-segments-${++groups}`;
}
