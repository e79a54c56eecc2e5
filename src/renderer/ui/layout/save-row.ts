import { booleanAttribute, Component, input } from '@angular/core';
import { Button } from '../controls/button.ts';

/** What the line shows of its form, and asks of it. */
interface SavedForm {
  dirty(): boolean;
  saving(): boolean;
  canSave(): boolean;
  /** What came of the last save. */
  note?(): string | null;
  save(): unknown;
  discard(): unknown;
}

/**
 * The last line of a long form, always in sight: whether everything is saved, and the means to save it or let it go.
 * The keys that save are its own, too.
 */
@Component({
  selector: 'cvl-save-row',
  imports: [Button],
  host: {
    class: 'cvl-save-row',
    '(document:keydown.control.s)': 'press($event)',
    '(document:keydown.meta.s)': 'press($event)',
  },
  template: `
    <span class="flex-1" role="status">
      @if (form().dirty() && problem()) {
        <span class="text-destructive">{{ problem() }}</span>
      } @else if (form().dirty()) {
        <i></i>Unsaved changes
      } @else {
        <span class="text-muted-foreground">{{ form().note?.() || (isNew() ? newNote() : 'All changes saved') }}</span>
      }
    </span>
    @if (form().dirty()) {
      <button cvlButton variant="ghost" [disabled]="form().saving()" (click)="form().discard()">Discard</button>
    }
    <button cvlButton [disabled]="!form().canSave()" (click)="form().save()">
      {{ form().saving() ? savingLabel() : saveLabel() }}
    </button>
  `,
})
export class SaveRowComponent {
  readonly form = input.required<SavedForm>();
  readonly isNew = input(false, { transform: booleanAttribute });
  /** Why it cannot be saved, in one sentence. */
  readonly problem = input<string | null>(null);
  readonly newNote = input('Not saved');
  readonly saveLabel = input('Save');
  readonly savingLabel = input('Saving…');

  protected press(event: Event): void {
    event.preventDefault();
    if (this.form().dirty()) this.form().save();
  }
}
