import { Directive, input } from '@angular/core';
import { FieldControl } from './field.ts';

@Directive({
  selector: 'input[cvlInput], textarea[cvlInput]',
  hostDirectives: [FieldControl],
  host: { class: 'cvl-input', '[attr.data-size]': 'size()' },
})
export class TextInput {
  /** "lg" is for the first start only. */
  readonly size = input<'default' | 'lg'>('default', { alias: 'cvlInputSize' });
}

/** Text that can be edited where it stands; its frame shows under the pointer and on keyboard focus. */
@Directive({
  selector: 'input[cvlGhostInput], textarea[cvlGhostInput]',
  hostDirectives: [FieldControl],
  host: { class: 'cvl-input cvl-ghost-input' },
})
export class GhostInput {}
