import { booleanAttribute, Component, input, output } from '@angular/core';
import { Button } from '../controls/button.ts';

/** The last line of a long form, always in sight: whether everything is saved, and the means to save it or let it go. */
@Component({
  selector: 'cvl-save-row',
  imports: [Button],
  host: { class: 'cvl-save-row' },
  template: `
    <span class="flex-1" role="status">
      @if (dirty() && problem()) {
        <span class="text-destructive">{{ problem() }}</span>
      } @else if (dirty()) {
        <i></i>Unsaved changes
      } @else {
        <span class="text-muted-foreground">{{ note() || (isNew() ? newNote() : 'All changes saved') }}</span>
      }
    </span>
    @if (dirty()) {
      <button cvlButton variant="ghost" [disabled]="saving()" (click)="discard.emit()">Discard</button>
    }
    <button cvlButton [disabled]="!canSave()" (click)="save.emit()">
      {{ saving() ? savingLabel() : saveLabel() }}
    </button>
  `,
})
export class SaveRowComponent {
  readonly dirty = input(false, { transform: booleanAttribute });
  readonly isNew = input(false, { transform: booleanAttribute });
  readonly saving = input(false, { transform: booleanAttribute });
  readonly canSave = input(false, { transform: booleanAttribute });
  /** Why it cannot be saved, in one sentence. */
  readonly problem = input<string | null>(null);
  /** What came of the last save. */
  readonly note = input<string | null>(null);
  readonly newNote = input('Not saved');
  readonly saveLabel = input('Save');
  readonly savingLabel = input('Saving…');
  readonly discard = output();
  readonly save = output();
}
