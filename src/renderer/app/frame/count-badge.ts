import { afterRenderEffect, Component, type ElementRef, input, viewChild } from '@angular/core';

/** A number on the corner of a button, which the button's own name tells too. It bumps when there is more. */
@Component({
  selector: 'cvl-count-badge',
  // As a box of its own it would push the button's icon aside.
  host: { class: 'contents' },
  template: `
    @if (count() > 0) {
      <span #pill class="cvl-count" aria-hidden="true" (animationend)="pill.classList.remove('cvl-bumps')">{{
        count()
      }}</span>
    }
  `,
})
export class CountBadgeComponent {
  readonly count = input.required<number>();
  private readonly pill = viewChild<ElementRef<HTMLElement>>('pill');

  constructor() {
    let before: number | undefined;
    afterRenderEffect(() => {
      const count = this.count();
      const pill = this.pill()?.nativeElement;
      if (pill && before !== undefined && count > before) {
        pill.classList.remove('cvl-bumps');
        pill.getBoundingClientRect(); // lets the animation begin anew
        pill.classList.add('cvl-bumps');
      }
      before = count;
    });
  }
}
