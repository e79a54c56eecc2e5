import { afterRenderEffect, Directive, ElementRef, inject, input } from '@angular/core';
import { FocusKeeper } from './focus-keeper.ts';

/** What a form is there for, as its name. It takes the focus where the form begins something new. */
@Directive({ selector: '[cvlFirstField]', host: { 'data-go-on': '' } })
export class FirstField {
  readonly isNew = input.required<boolean>({ alias: 'cvlFirstField' });

  constructor() {
    const { nativeElement } = inject<ElementRef<HTMLElement>>(ElementRef);
    const keeper = inject(FocusKeeper);
    afterRenderEffect(() => {
      if (this.isNew() && keeper.isAwaited()) nativeElement.focus();
    });
  }
}
