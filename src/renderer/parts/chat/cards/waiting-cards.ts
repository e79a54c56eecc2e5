import { Component, computed, inject, input } from '@angular/core';
import { CHAT } from '../chat-around.ts';
import { CheckpointReviewComponent } from '../review/checkpoint-review.ts';
import { PendingActionsPanelComponent } from './pending-actions.ts';
import { QuestionAnswersService } from './question-answers-service.ts';
import { QuestionCardComponent } from './question-card.ts';
import type { CardOf } from './transcript-card.ts';

// What waits for the person, as it stands in its own conversation.

@Component({
  selector: 'cvl-change-card',
  imports: [CheckpointReviewComponent],
  template: `<cvl-checkpoint-review [checkpoint]="card().checkpoint" (openPage)="chat.openPage($event)" />`,
})
export class ChangeCardComponent {
  readonly card = input.required<CardOf<'change'>>();
  protected readonly chat = inject(CHAT);
}

@Component({
  selector: 'cvl-hand-off-card',
  imports: [PendingActionsPanelComponent],
  template: `<cvl-pending-actions-panel [threadId]="chat.threadId()" [item]="card().item" />`,
})
export class HandOffCardComponent {
  readonly card = input.required<CardOf<'hand-off'>>();
  protected readonly chat = inject(CHAT);
}

@Component({
  selector: 'cvl-handed-off-card',
  imports: [PendingActionsPanelComponent],
  template: `<cvl-pending-actions-panel
    [threadId]="chat.threadId()"
    [entry]="card().entry"
    [reported]="chat.reported()"
    (openThread)="chat.openThread($event)"
  />`,
})
export class HandedOffCardComponent {
  readonly card = input.required<CardOf<'handed-off'>>();
  protected readonly chat = inject(CHAT);
}

@Component({
  selector: 'cvl-question-in-chat',
  imports: [QuestionCardComponent],
  template: `<cvl-question-card
    mode="thread"
    [question]="card().question"
    [draft]="answers.draftFor(id())"
    [busy]="answers.answering(id())"
    (draftChange)="answers.setDraft(id(), $event)"
    (answer)="answers.answer(chat.threadId(), id(), $event)"
    (approve)="answers.approve(chat.threadId(), id(), $event.allowForChat)"
    (dismiss)="answers.dismiss(chat.threadId(), id())"
  />`,
})
export class QuestionInChatComponent {
  readonly card = input.required<CardOf<'question'>>();
  protected readonly chat = inject(CHAT);
  protected readonly answers = inject(QuestionAnswersService);
  protected readonly id = computed(() => this.card().question.id);
}
