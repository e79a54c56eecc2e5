import { Directive } from '@angular/core';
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
