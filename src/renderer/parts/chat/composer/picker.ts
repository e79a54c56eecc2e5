import { booleanAttribute, Directive, input, output } from '@angular/core';

/** What the pickers of agents and of models have in common. The empty text stands for no choice. */
@Directive()
export abstract class Picker {
  readonly value = input('');
  /** For a row of controls. */
  readonly inline = input(false, { transform: booleanAttribute });
  readonly disabled = input(false, { transform: booleanAttribute });
  readonly valueChange = output<string>();

  protected pick(value: string | null | undefined): void {
    if (!this.disabled()) this.valueChange.emit(value ?? '');
  }
}
