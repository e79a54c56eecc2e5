import {
  afterNextRender,
  Component,
  computed,
  Directive,
  effect,
  ElementRef,
  inject,
  input,
  signal,
} from '@angular/core';

let count = 0;

/** Names the control inside it, and says below it what it means or what is wrong. */
@Component({
  selector: 'cvl-field',
  host: { class: 'cvl-field' },
  template: `
    <label [attr.for]="controlId()">{{ label() }}</label>
    <ng-content />
    @if (message(); as message) {
      <span class="cvl-hint" [id]="messageId" [attr.data-tone]="error() ? 'error' : null">{{ message }}</span>
    }
  `,
})
export class Field {
  readonly label = input.required<string>();
  readonly hint = input<string | null>();
  /** One sentence; while there is one, the control is marked as invalid. */
  readonly error = input<string | null>();
  readonly controlId = signal(`cvl-field-${++count}`);
  readonly message = computed(() => this.error() || this.hint());
  readonly messageId = `cvl-field-${count}-message`;
}

/** Belongs on every control of the kit: ties it to the field around it, if there is one. */
@Directive()
export class FieldControl {
  constructor() {
    const field = inject(Field, { optional: true });
    if (!field) return;
    const control = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    if (control.id) field.controlId.set(control.id);
    else control.id = field.controlId();
    // An id that is bound comes later than the control.
    afterNextRender(() => field.controlId.set(control.id));
    effect(() => {
      setOrRemove(control, 'aria-describedby', field.message() ? field.messageId : null);
      setOrRemove(control, 'aria-invalid', field.error() ? 'true' : null);
    });
  }
}

function setOrRemove(element: HTMLElement, name: string, value: string | null): void {
  if (value === null) element.removeAttribute(name);
  else element.setAttribute(name, value);
}
