import { Component, signal } from '@angular/core';
import { moveItemInArray } from '@angular/cdk/drag-drop';
import { Badge } from '../ui/status/badge.ts';
import { Button } from '../ui/controls/button.ts';
import { COLLAPSIBLE } from '../ui/layout/collapsible.ts';
import { Icon } from '../ui/icons/icon.ts';
import { LIST } from '../ui/layout/list.ts';
import { Panel } from '../ui/layout/panel.ts';
import { REORDER, type Reordered } from '../ui/behaviour/reorder.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';

@Component({
  selector: 'cvl-gallery-rows',
  imports: [Badge, Button, COLLAPSIBLE, Icon, LIST, Panel, REORDER, Tooltip],
  host: { class: 'grid grid-cols-2 items-start gap-8' },
  template: `
    <div class="grid gap-3">
      <div cvlListToolbar>
        <span cvlListCount><b>3</b> tasks</span><button cvlButton>New task</button>
      </div>
      <div cvlPanel="flush">
        @for (task of tasks; track task.name) {
          <div cvlListRow (open)="opened.set(task.name)">
            <span class="cvl-label">{{ task.name }}</span>
            <span [cvlBadge]="task.tone">{{ task.state }}</span>
            <span cvlListMeta="schedule">{{ task.schedule }}</span>
            <span cvlListMeta="age">{{ task.age }}</span>
          </div>
        }
      </div>
      <output class="text-muted-foreground">{{ opened() }}</output>
    </div>
    <div class="grid gap-3">
      <div cvlPanel="flush" cvlReorder role="list" aria-label="Subtasks" (reordered)="move($event)">
        @for (step of steps(); track step) {
          <div class="cvl-item" role="listitem" cvlReorderItem>
            <button cvlReorderHandle [cvlTooltip]="'Reorder ' + step">
              <cvl-icon name="lucideGripVertical" size="14" />
            </button>
            <span class="cvl-label">{{ step }}</span>
          </div>
        }
      </div>
      <div cvlCollapsible>
        <button cvlCollapsibleTrigger><cvl-icon name="lucideChevronRight" size="12" />Advanced</button>
        <p cvlCollapsibleContent class="pt-1 pl-4 text-muted-foreground">What is rarely needed.</p>
      </div>
      <div class="flex items-center gap-2"><cvl-icon name="lucideFeather" />An icon from the whole set</div>
    </div>
  `,
})
export class RowsSection {
  protected readonly tasks = [
    {
      name: 'Compare stand prices',
      state: 'Running',
      tone: 'accent',
      schedule: 'Every weekday at 09:00',
      age: '2m',
    },
    { name: 'Shorten the shop page', state: 'Needs review', tone: 'warning', schedule: '', age: '1h' },
    { name: 'Check the April budget', state: 'Done', tone: 'soft', schedule: 'Every day at 08:00', age: 'Mar 5' },
  ] as const;
  protected readonly opened = signal('Nothing opened');
  protected readonly steps = signal(['Collect the letters', 'Write the shortlist', 'Ask the reviewers']);

  protected move({ previousIndex, currentIndex }: Reordered): void {
    this.steps.update((steps) => {
      const moved = [...steps];
      moveItemInArray(moved, previousIndex, currentIndex);
      return moved;
    });
  }
}
