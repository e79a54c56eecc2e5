import { Component, inject, signal } from '@angular/core';
import { Announcer } from '../ui/behaviour/announcer.ts';
import { Button } from '../ui/controls/button.ts';
import { ConfirmService } from '../ui/overlays/confirm.ts';
import { Panel } from '../ui/layout/panel.ts';

/** What goes away once it is settled: the focus moves on to the next. */
@Component({
  selector: 'cvl-gallery-settling',
  imports: [Button, Panel],
  host: { class: 'grid grid-cols-2 items-start gap-8' },
  template: `
    <div cvlPanel="flush" role="list" aria-label="Requests">
      @for (request of requests(); track request) {
        <div class="cvl-item" role="listitem" data-item tabindex="-1" [attr.aria-label]="request">
          <span class="cvl-label">{{ request }}</span>
          <button cvlButton size="sm" (click)="settle(request)">Allow</button>
          <button cvlButton size="sm" variant="ghost" (click)="refuse(request)">Refuse…</button>
        </div>
      } @empty {
        <p class="cvl-item">Nothing waits for you.</p>
      }
    </div>
    <div class="flex gap-2">
      <button cvlButton [disabled]="saved()" (click)="saved.set(true)">{{ saved() ? 'Saved' : 'Save' }}</button>
      @if (hasNote()) {
        <button cvlButton variant="outline" (click)="hasNote.set(false)">Remove the note</button>
      }
      <button cvlButton variant="ghost" (click)="saved.set(false)">Change it</button>
    </div>
  `,
})
export class SettlingSection {
  readonly #confirm = inject(ConfirmService);
  readonly #announcer = inject(Announcer);
  protected readonly requests = signal(['Read the budget', 'Write to the fair', 'Search the web']);
  protected readonly saved = signal(false);
  protected readonly hasNote = signal(true);

  protected settle(request: string): void {
    this.requests.update((requests) => requests.filter((other) => other !== request));
    this.#announcer.say(`${request}: allowed.`);
  }

  protected async refuse(request: string): Promise<void> {
    if (await this.#confirm.ask({ title: `Refuse “${request}”?`, confirmLabel: 'Refuse' })) this.settle(request);
  }
}
