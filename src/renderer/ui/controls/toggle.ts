import { BrnToggle } from '@spartan-ng/brain/toggle';
import { BrnToggleGroup, BrnToggleGroupItem } from '@spartan-ng/brain/toggle-group';
import { Directive } from '@angular/core';

/** A button that stays pressed: `[(state)]` is "on" or "off". */
@Directive({
  selector: 'button[cvlToggle]',
  hostDirectives: [{ directive: BrnToggle, inputs: ['state', 'disabled'], outputs: ['stateChange'] }],
  host: { class: 'cvl-toggle' },
})
export class Toggle {}

/** One of a few, or with `type="multiple"` several of them, pressed side by side. */
@Directive({
  selector: '[cvlToggleGroup]',
  hostDirectives: [
    { directive: BrnToggleGroup, inputs: ['type', 'value', 'nullable', 'disabled'], outputs: ['valueChange'] },
  ],
  host: { class: 'cvl-toggle-group' },
})
export class ToggleGroup {}

@Directive({
  selector: 'button[cvlToggleItem]',
  hostDirectives: [{ directive: BrnToggleGroupItem, inputs: ['value', 'disabled', 'aria-label'] }],
  host: { class: 'cvl-toggle' },
})
export class ToggleItem {}

export const TOGGLE = [Toggle, ToggleGroup, ToggleItem] as const;
