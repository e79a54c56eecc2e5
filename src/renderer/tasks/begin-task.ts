import { Component, inject } from '@angular/core';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { Button } from '../ui/controls/button.ts';
import { Icon } from '../ui/icons/icon.ts';

/** The two ways to a new task, in every view of the tasks. */
@Component({
  selector: 'cvl-begin-task',
  imports: [Button, Icon],
  host: { class: 'ms-auto flex gap-2' },
  template: `
    <button cvlButton variant="outline" (click)="ui.goTaskTemplates()">
      <cvl-icon name="lucideCopy" size="12" />Templates
    </button>
    <button cvlButton (click)="ui.openTask('new')"><cvl-icon name="lucidePlus" size="12" />New task</button>
  `,
})
export class BeginTaskComponent {
  protected readonly ui = inject(UiStateService);
}
