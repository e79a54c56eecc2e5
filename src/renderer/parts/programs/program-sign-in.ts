import { afterRenderEffect, Component, computed, ElementRef, inject, input, output, viewChild } from '@angular/core';
import { FocusKeeper } from '../../ui/behaviour/focus-keeper.ts';
import { StickToTail } from '../../ui/behaviour/stick-to-tail.ts';
import { Button } from '../../ui/controls/button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { linksIn, terminalText } from './terminal-text.ts';

/** A program's own sign-in: what it says, the addresses in that, and a line to answer it. */
@Component({
  selector: 'cvl-program-sign-in',
  imports: [Button, StickToTail, TextInput],
  host: { class: 'cvl-sign-in' },
  template: `
    <div
      class="cvl-terminal"
      data-sign-in-output
      tabindex="0"
      role="log"
      aria-label="What the program says"
      cvlStickToTail
    >
      <pre>{{ text() }}</pre>
    </div>
    @for (link of links(); track link) {
      <a class="cvl-link truncate" target="_blank" rel="noopener" [href]="link">{{ link }}</a>
    }
    <form class="flex gap-2" (submit)="$event.preventDefault(); typed.emit(field.value); field.value = ''">
      <input
        #field
        cvlInput
        class="grow"
        placeholder="Type here if the sign-in asks for something"
        aria-label="Reply to the sign-in"
        autocomplete="off"
      />
      <button cvlButton variant="outline" (click)="cancelled.emit()">Cancel</button>
    </form>
  `,
})
export class ProgramSignIn {
  readonly said = input.required<string>();
  readonly typed = output<string>();
  readonly cancelled = output();

  protected readonly text = computed(() => terminalText(this.said()).trimEnd());
  protected readonly links = computed(() => linksIn(this.text()));
  protected readonly reply = viewChild.required<ElementRef<HTMLInputElement>>('field');

  constructor() {
    const keeper = inject(FocusKeeper);
    let isNew = true;
    afterRenderEffect(() => {
      this.text();
      const field = this.reply().nativeElement;
      if (isNew && keeper.isFree()) field.focus();
      isNew = false;
      // What the program says pushes it down.
      if (document.activeElement === field) field.scrollIntoView({ block: 'nearest' });
    });
  }
}
