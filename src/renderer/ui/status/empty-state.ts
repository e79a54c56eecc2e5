import { Directive } from '@angular/core';

/** One icon (24), one sentence, and a button when there is something to begin. */
@Directive({ selector: '[cvlEmptyState], cvl-empty-state', host: { class: 'cvl-empty' } })
export class EmptyState {}
