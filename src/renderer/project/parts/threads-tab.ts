import { Component, computed, inject, input } from '@angular/core';
import type { ProjectDetail, ProjectThread } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { MarkdownPipe } from '../../app/markdown/markdown-pipe.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { agentDisplayName, agentIdentity } from '../../ui/agents/agent-identity.ts';
import { Button } from '../../ui/controls/button.ts';
import { RelativeTimePipe } from '../../ui/format/time-pipes.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { ThreadStateBadgeComponent } from '../../ui/status/thread-state-badge.ts';
import { projectThreadGroups } from '../project-groups.ts';

/** The pieces of work that were handed out, those first that need the person. */
@Component({
  selector: 'cvl-project-threads-tab',
  imports: [AgentAvatarComponent, Button, Icon, MarkdownPipe, Panel, RelativeTimePipe, ThreadStateBadgeComponent],
  host: { class: 'cvl-project-part' },
  template: `
    @for (group of groups(); track group.id) {
      <section [attr.aria-label]="group.label">
        <header>
          <h2 class="flex-1">{{ group.label }}</h2>
          <span class="cvl-meta num">{{ group.threads.length }}</span>
        </header>
        @for (thread of group.threads; track thread.threadId) {
          <article
            cvlPanel="sm"
            class="cvl-thread"
            [attr.aria-label]="thread.title"
            [attr.data-active]="thread.threadId === ui.activeThreadId() ? '' : null"
          >
            <header class="cvl-meta">
              <cvl-agent-avatar [agent]="identityOf(thread)" aria-hidden="true" />
              <span class="cvl-label"
                >{{ nameOf(thread) }} · {{ thread.endedAt ?? thread.startedAt | relativeTime }}</span
              >
              <cvl-thread-state-badge [state]="thread.state" />
            </header>
            <button class="cvl-opener" (click)="open(thread)">{{ thread.title }}</button>
            @if (thread.result; as result) {
              <div class="cvl-md line-clamp-3 text-muted-foreground" [innerHTML]="result | markdown"></div>
            }
            @if (thread.review; as review) {
              <div class="flex gap-1.5 text-muted-foreground">
                <cvl-icon name="lucideClipboardCheck" size="14" class="mt-px" />
                <div class="cvl-md cvl-meta min-w-0" [innerHTML]="review | markdown"></div>
              </div>
            }
            <button cvlButton variant="ghost" size="sm" edge="start" (click)="open(thread)">Open thread</button>
          </article>
        } @empty {
          <p class="cvl-meta">{{ group.empty }}</p>
        }
      </section>
    }
  `,
})
export class ProjectThreadsTabComponent {
  readonly detail = input.required<ProjectDetail>();
  protected readonly ui = inject(UiStateService);
  readonly #engine = inject(EngineService);
  protected readonly groups = computed(() => projectThreadGroups(this.detail().threads));

  protected identityOf({ agentId, agentName }: ProjectThread) {
    return agentIdentity(agentId, this.#engine.personas(), agentName);
  }

  protected nameOf({ agentId, agentName }: ProjectThread): string {
    return agentDisplayName(agentName, agentId);
  }

  protected open({ threadId, agentId }: ProjectThread): void {
    void this.ui.openThreadChat(threadId, agentId);
  }
}
