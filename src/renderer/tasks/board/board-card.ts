import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { CloudMarkComponent } from '../../parts/work/cloud-mark.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { RelativeTimePipe } from '../../ui/format/time-pipes.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { CardActivate } from '../../ui/layout/list.ts';

/** A piece of work on the board, which opens it. */
@Component({
  selector: 'article[cvlBoardCard]',
  imports: [AgentAvatarComponent, CloudMarkComponent, Icon, RelativeTimePipe],
  hostDirectives: [{ directive: CardActivate, outputs: ['activate: open'] }],
  host: {
    class: 'cvl-task-card cvl-card',
    tabindex: '0',
    '[attr.aria-label]': 'name()',
    '[attr.data-follow]': 'names()',
    '(click)': 'onClick($event)',
  },
  template: `
    <header>
      @if (agent(); as agent) {
        <cvl-agent-avatar [agent]="engine.avatarFor(agent)" aria-hidden="true" />
      } @else {
        <span class="cvl-avatar" data-kind="person"><cvl-icon name="lucideUser" size="12" /></span>
      }
      <span class="cvl-end">
        @if (subject(); as subject) {
          <cvl-cloud-mark [subject]="subject" />
        }
        @if (busy()) {
          <i class="cvl-spinner" role="img" aria-label="Running"></i>
        } @else if (endedAt(); as endedAt) {
          <span class="cvl-meta num">{{ endedAt | relativeTime }}</span>
        }
      </span>
      {{ name() }}
    </header>
    <ng-content />
  `,
})
export class BoardCard {
  readonly name = input.required<string>();
  /** The agent that does it; a person where there is none. */
  readonly agent = input<string>();
  /** What the cloud would know the work by. */
  readonly subject = input<string>();
  /** Which run of the work it shows. */
  readonly run = input<string>();
  readonly busy = input(false, { transform: booleanAttribute });
  readonly endedAt = input<string>();

  protected readonly names = computed(() => [this.run(), this.subject()].filter(Boolean).join(' ') || null);
  protected readonly engine = inject(EngineService);
  readonly #activate = inject(CardActivate);

  protected onClick({ target }: MouseEvent): void {
    if (!(target as Element).closest('button')) this.#activate.activate.emit();
  }
}
