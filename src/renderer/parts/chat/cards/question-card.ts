import { Component, computed, inject, input, output } from '@angular/core';
import type { PendingQuestion } from '@corvelane/protocol';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { AgentAvatarComponent } from '../../../ui/agents/agent-avatar.ts';
import type { AgentIdentity } from '../../../ui/agents/agent-identity.ts';
import { Button } from '../../../ui/controls/button.ts';
import { RelativeTimePipe } from '../../../ui/format/time-pipes.ts';
import { TextInput } from '../../../ui/controls/input.ts';
import { questionText } from '../connector-names.ts';

/** One question of an agent. "queue": among others of other agents; "thread": within its conversation. */
@Component({
  selector: 'cvl-question-card',
  imports: [AgentAvatarComponent, Button, RelativeTimePipe, TextInput],
  host: { class: 'cvl-decision', role: 'group', '[attr.aria-label]': 'text()' },
  template: `
    @if (mode() === 'queue' && (agent() || updatedAt())) {
      <header>
        @if (agent(); as agent) {
          <cvl-agent-avatar [agent]="agent" aria-hidden="true" />
          <span>{{ agent.name }}</span>
        }
        @if (updatedAt(); as time) {
          <time class="cvl-meta">{{ time | relativeTime }}</time>
        }
      </header>
    }
    <p class="cvl-question" [class.whitespace-pre-wrap]="mode() === 'queue'">{{ text() }}</p>
    @if (question().input; as input) {
      <pre class="cvl-question-input" tabindex="0" aria-label="What it would be given">{{ input }}</pre>
    }
    @if (question().kind === 'connector') {
      <footer>
        <button cvlButton [disabled]="busy()" (click)="choose(false)">Allow once</button>
        <button cvlButton variant="outline" [disabled]="busy()" (click)="choose(true)">Allow for this chat</button>
        <button cvlButton variant="ghost" [disabled]="busy()" (click)="dismiss.emit()">Don't allow</button>
      </footer>
    } @else {
      @if (question().options.length) {
        <div class="cvl-answers">
          @for (option of question().options; track $index) {
            <button cvlButton variant="outline" [disabled]="busy()" (click)="send(option)">{{ option }}</button>
          }
        </div>
      }
      <textarea
        cvlInput
        rows="1"
        placeholder="Or answer in your own words…"
        aria-label="Your answer"
        [value]="draft()"
        [readOnly]="busy()"
        (input)="draftChange.emit($any($event.target).value)"
        (keydown.enter)="onEnter($event)"
      ></textarea>
      <footer [class.justify-end]="mode() === 'queue'">
        @if (mode() === 'queue') {
          <button cvlButton variant="ghost" (click)="open.emit()">Open conversation</button>
        }
        <button cvlButton variant="secondary" [disabled]="busy() || !draft().trim()" (click)="send(draft())">
          Send
        </button>
        @if (mode() === 'thread') {
          <button cvlButton variant="ghost" [disabled]="busy()" (click)="dismiss.emit()">Dismiss</button>
        }
      </footer>
    }
  `,
})
export class QuestionCardComponent {
  readonly question = input.required<PendingQuestion>();
  readonly agent = input<AgentIdentity | null>(null);
  /** When the conversation last went on. */
  readonly updatedAt = input<string | null>(null);
  readonly draft = input('');
  readonly busy = input(false);
  readonly mode = input<'queue' | 'thread'>('queue');

  readonly draftChange = output<string>();
  readonly answer = output<string>();
  readonly approve = output<{ allowForChat: boolean }>();
  readonly open = output();
  readonly dismiss = output();

  readonly #engine = inject(EngineService);
  protected readonly text = computed(() => questionText(this.#engine, this.question()));

  protected onEnter(event: Event): void {
    // Some scripts are typed with the help of Enter.
    if ((event as KeyboardEvent).isComposing) return;
    event.preventDefault();
    // The draft comes back to this card only when it is drawn, which may be after the last letter.
    this.send((event.target as HTMLTextAreaElement).value);
  }

  protected send(text: string): void {
    const answer = text.trim();
    if (answer && !this.busy()) this.answer.emit(answer);
  }

  protected choose(allowForChat: boolean): void {
    if (!this.busy()) this.approve.emit({ allowForChat });
  }
}
