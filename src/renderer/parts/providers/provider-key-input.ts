import { ApplicationRef, Directive, inject, model } from '@angular/core';
import { TextInput } from '../../ui/controls/input.ts';

/** Takes a key of a model provider, which neither the screen nor the browser may remember. */
@Directive({
  selector: 'input[cvlProviderKey]',
  hostDirectives: [{ directive: TextInput, inputs: ['cvlInputSize'] }],
  host: {
    type: 'password',
    autocomplete: 'off',
    spellcheck: 'false',
    '[value]': 'key()',
    '(input)': 'key.set($any($event.target).value)',
    '(keydown.enter)': 'drawNow()',
  },
})
export class ProviderKeyInput {
  readonly key = model.required<string>({ alias: 'cvlProviderKey' });
  readonly #app = inject(ApplicationRef);

  /** Enter does nothing while the form's button is still disabled, as it is for a moment after a key was pasted. */
  protected drawNow(): void {
    this.#app.tick();
  }
}
