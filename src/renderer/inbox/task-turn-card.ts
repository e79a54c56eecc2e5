import { Component, InjectionToken, input, type InputSignal, type Type } from '@angular/core';
import type { OccurrenceCard } from '../parts/work/lanes.ts';

/** Says only what the task waits for; its page has the rest. */
@Component({
  selector: 'cvl-task-turn',
  host: { class: 'cvl-decision' },
  template: `<p>{{ card().occurrence.note ?? card().ranOn ?? 'This task waits for you.' }}</p>`,
})
class TaskTurn {
  readonly card = input.required<OccurrenceCard>();
}

/** The card with which a task's turn is settled. Whoever has the tasks' own card provides it. */
export const TASK_TURN_CARD = new InjectionToken<Type<{ card: InputSignal<OccurrenceCard> }>>('task turn card', {
  factory: () => TaskTurn,
});
