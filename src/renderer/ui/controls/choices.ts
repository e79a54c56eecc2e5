import { booleanAttribute, Component, Directive, input, output } from '@angular/core';
import { FieldControl } from './field.ts';

// The browser's own controls, drawn by the stylesheet: keyboard, forms and screen readers know them.

@Directive({
  selector: 'input[type=checkbox][cvlCheckbox]',
  hostDirectives: [FieldControl],
  host: { class: 'cvl-checkbox' },
})
export class Checkbox {}

/** For something that takes effect at once; a choice that is saved later is a checkbox. */
@Directive({
  selector: 'input[type=checkbox][cvlSwitch]',
  hostDirectives: [FieldControl],
  host: { class: 'cvl-switch', role: 'switch' },
})
export class Switch {}

/** One of a `cvlRadioGroup`; the radios of a group share their `name`. */
@Directive({ selector: 'input[type=radio][cvlRadio]', host: { class: 'cvl-radio' } })
export class Radio {}

@Directive({ selector: '[cvlRadioGroup]', host: { role: 'radiogroup', class: 'grid' } })
export class RadioGroup {}

/** The line of one checkbox or radio: the control, its name, and what it means. */
@Directive({ selector: 'label[cvlChoice]', host: { class: 'cvl-choice' } })
export class Choice {}

/** One of a few, each told in a line of its own. */
@Component({
  selector: 'cvl-radio-choices',
  imports: [Choice, Radio, RadioGroup],
  template: `
    <div cvlRadioGroup [attr.aria-label]="label()">
      @for (option of options(); track option.id) {
        <label cvlChoice>
          <input
            type="radio"
            cvlRadio
            [name]="label()"
            [attr.aria-label]="option.label"
            [checked]="value() === option.id"
            [disabled]="disabled()"
            (change)="picked.emit(option.id)"
          />
          <span>{{ option.label }}</span><span class="cvl-hint">{{ option.hint }}</span>
        </label>
      }
    </div>
  `,
})
export class RadioChoices<Id extends string> {
  readonly label = input.required<string>();
  readonly options = input.required<readonly { id: Id; label: string; hint: string }[]>();
  readonly value = input.required<Id>();
  readonly disabled = input(false, { transform: booleanAttribute });
  readonly picked = output<Id>();
}
