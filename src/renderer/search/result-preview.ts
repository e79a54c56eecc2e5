import { DatePipe } from '@angular/common';
import { Component, computed, inject, input, output, resource } from '@angular/core';
import { isPagePath, type Persona, type TaskStatus } from '@corvelane/protocol';
import { EngineService } from '../app/engine/engine-service.ts';
import { MarkdownPipe } from '../app/markdown/markdown-pipe.ts';
import { ProseLinks } from '../app/markdown/prose-links.ts';
import { scheduleSentence } from '../app/schedules/schedule-sentence.ts';
import { AgentAvatarComponent } from '../ui/agents/agent-avatar.ts';
import { Icon } from '../ui/icons/icon.ts';
import { pageExcerpt, type Result, snippetParts } from './results.ts';

const PROMPT_LINES = 6;

/** The find that is about to be opened, at a glance. */
@Component({
  selector: 'cvl-result-preview',
  imports: [AgentAvatarComponent, DatePipe, Icon, MarkdownPipe, ProseLinks],
  host: { class: 'cvl-search-preview' },
  template: `
    @if (result(); as it) {
      @switch (it.kind) {
        @case ('page') {
          <header>
            <cvl-icon [name]="it.icon" [style.color]="it.tint" />
            <b class="shrink-0">{{ it.label }}</b><span class="cvl-label cvl-meta">{{ it.detail }}</span>
          </header>
          @if (body.hasValue()) {
            <div class="cvl-md" cvlProseLinks (pageOpened)="opened.emit()" [innerHTML]="body.value() | markdown"></div>
          } @else if (!body.isLoading() && it.page.snippet) {
            <p>
              @for (part of snippetParts(it.page.snippet); track $index) {
                @if ($odd) {
                  <mark>{{ part }}</mark>
                } @else {
                  {{ part }}
                }
              }
            </p>
          }
        }
        @case ('agent') {
          <header class="gap-3">
            <cvl-agent-avatar size="lg" [agent]="it.persona" />
            <span class="grid">
              <b>{{ it.label }}</b><span class="cvl-meta">{{ it.persona.role || 'Agent' }}</span>
            </span>
          </header>
          <dl class="cvl-facts">
            <dt>Model</dt>
            <dd>{{ it.persona.model || 'Workspace default' }}</dd>
            <dt>Writes</dt>
            <dd>{{ it.persona.trusted ? 'Directly' : 'As proposals to review' }}</dd>
            <dt>Works in</dt>
            <dd>{{ spacesSentence(it.persona) }}</dd>
          </dl>
        }
        @case ('task') {
          <header><cvl-icon name="lucideZap" /><b>{{ it.label }}</b></header>
          <dl class="cvl-facts">
            <dt>Runs as</dt>
            <dd class="flex items-center gap-2">
              @if (agentOf(it.task); as agent) {
                <cvl-agent-avatar [agent]="agent" />
              }
              {{ taskAgentName(it.task) }}
            </dd>
            <dt>Schedule</dt>
            <dd>{{ scheduleSentence(it.task) }}</dd>
            <dt>Next</dt>
            <dd>
              @if (!it.task.enabled) {
                Paused
              } @else if (it.task.nextDueAt) {
                {{ it.task.nextDueAt | date: 'medium' }}
              } @else {
                Not scheduled on this computer. Schedules run while the app is open.
              }
            </dd>
          </dl>
          <p class="mt-3 whitespace-pre-line">{{ promptExcerpt(it.task) }}</p>
        }
      }
    } @else {
      <cvl-icon name="lucideSearch" size="40" class="m-auto opacity-30" />
    }
  `,
})
export class ResultPreview {
  readonly result = input<Result>();
  /** A link of the preview was followed. */
  readonly opened = output();

  readonly #engine = inject(EngineService);
  protected readonly scheduleSentence = scheduleSentence;
  protected readonly snippetParts = snippetParts;
  readonly #page = computed(() => {
    const result = this.result();
    return result?.kind === 'page' && isPagePath(result.page.path) ? result.page.path : undefined;
  });
  protected readonly body = resource({
    params: this.#page,
    loader: async ({ params }) => pageExcerpt(await this.#engine.readPageMarkdown(params)),
  });

  protected spacesSentence({ spaces }: Persona): string {
    return spaces.length ? spaces.map((space) => this.#engine.spaceName(space)).join(', ') : 'The whole workspace';
  }

  protected agentOf({ agent }: TaskStatus): Persona | undefined {
    return this.#engine.personas().find(({ id }) => id === agent);
  }

  protected taskAgentName({ agent }: TaskStatus): string {
    return agent ? this.#engine.agentName(agent) : 'Manual step';
  }

  protected promptExcerpt({ prompt }: TaskStatus): string {
    return prompt.trim().split('\n').slice(0, PROMPT_LINES).join('\n');
  }
}
