import { Component, computed, inject, linkedSignal, untracked } from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { AgentAvatarComponent } from '../ui/agents/agent-avatar.ts';
import { COMMAND } from '../ui/overlays/command.ts';
import { DIALOG } from '../ui/overlays/dialog.ts';
import { fuzzyFilter } from '../ui/behaviour/fuzzy-filter.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Note } from '../ui/status/note.ts';
import { TABS } from '../ui/tabs/tabs.ts';
import { pageSearch } from './page-search.ts';
import { ResultPreview } from './result-preview.ts';
import {
  agentResult,
  groupResults,
  pageResult,
  type Result,
  SEARCH_TABS,
  type SearchTab,
  taskResult,
} from './results.ts';

/** Finds pages by what they say, agents and tasks, and shows each before it is opened. */
@Component({
  selector: 'cvl-global-search',
  imports: [AgentAvatarComponent, COMMAND, DIALOG, Icon, Note, ResultPreview, TABS],
  template: `
    <ng-template
      [cvlDialog]="ui.searchOpen"
      (closed)="ui.searchOpen.set(false)"
      label="Search"
      size="lg"
      [closeButton]="false"
      flush
    >
      <div
        cvlCommand
        cvlKeyboardNav
        class="cvl-search"
        [(search)]="query"
        [filter]="rank.keepAll"
        [cvlCommandRank]="groups()"
        #rank="cvlCommandRank"
        (activeChange)="highlighted.set($event)"
      >
        <div class="cvl-command-bar">
          <cvl-icon name="lucideSearch" />
          <input cvlCommandInput data-search-input aria-label="Search" placeholder="Search pages, agents, tasks…" />
          <kbd class="cvl-key">esc</kbd>
        </div>
        <div cvlTabs [value]="tab()" (valueChange)="pickTab($event)">
          <div cvlTabList aria-label="Search scope">
            @for (option of tabs; track option.id) {
              <button [cvlTab]="option.id" (mousedown)="$event.preventDefault()">{{ option.label }}</button>
            }
          </div>
        </div>
        <div class="cvl-search-body">
          <div cvlCommandList aria-label="Results">
            @if (pages.problem(); as problem) {
              <p cvlNote="error">{{ problem }}</p>
            }
            @for (group of groups(); track group.label) {
              <div [cvlCommandGroup]="group.label">
                @for (result of group.results; track result.key) {
                  <button cvlCommandItem [value]="result.key" (chosen)="run(result)">
                    @switch (result.kind) {
                      @case ('page') {
                        <cvl-icon [name]="result.icon" size="14" [style.color]="result.tint" />
                      }
                      @case ('agent') {
                        <cvl-agent-avatar [agent]="result.persona" />
                      }
                      @case ('task') {
                        <cvl-icon name="lucideZap" size="14" />
                      }
                    }
                    <span class="max-w-3/4 truncate">{{ result.label }}</span>
                    <span class="cvl-label cvl-meta">{{ result.detail }}</span>
                  </button>
                }
              </div>
            } @empty {
              @if (searching() && !pages.problem()) {
                <p class="px-2.5 py-1 text-muted-foreground">No matches. Try another word, or a different tab.</p>
              }
            }
          </div>
          <cvl-result-preview [result]="selected()" (opened)="close()" />
        </div>
        <footer class="cvl-search-hints" aria-hidden="true">
          <span><kbd class="cvl-key">↑↓</kbd>navigate</span>
          <span><kbd class="cvl-key">↵</kbd>open</span>
          <span><kbd class="cvl-key">esc</kbd>close</span>
        </footer>
      </div>
    </ng-template>
  `,
})
export class GlobalSearchComponent {
  protected readonly ui = inject(UiStateService);
  readonly #engine = inject(EngineService);
  protected readonly tabs = SEARCH_TABS;

  // All three are fresh each time the search opens.
  protected readonly query = linkedSignal({ source: this.ui.searchOpen, computation: () => '' });
  protected readonly tab = linkedSignal<boolean, SearchTab>({ source: this.ui.searchOpen, computation: () => 'all' });
  protected readonly highlighted = linkedSignal<boolean, string | null>({
    source: this.ui.searchOpen,
    computation: () => null,
  });

  protected readonly pages = pageSearch(this.query, this.#engine.search);
  protected readonly searching = computed(() => this.query().trim() !== '');
  readonly #people = computed((): Result[] => {
    if (!this.searching()) return [];
    const [query, engine] = [this.query(), this.#engine];
    const agents = fuzzyFilter(
      engine.personas(),
      query,
      ({ name }) => name,
      ({ role }) => role ?? '',
    );
    const tasks = fuzzyFilter(
      engine.tasks(),
      query,
      ({ name }) => name,
      ({ prompt }) => prompt,
    );
    return [
      ...agents.map(agentResult),
      ...tasks.map((task) => taskResult(task, task.agent ? engine.agentName(task.agent) : 'Manual step')),
    ];
  });
  readonly #found = computed((): Result[] => {
    const files = untracked(this.#engine.fileList);
    const pages = this.pages
      .hits()
      .map((page) => pageResult(page, files.find(({ path }) => path === page.path)?.fileType));
    return [...pages, ...this.#people()];
  });
  protected readonly groups = computed(() => groupResults(this.#found(), this.tab()));
  protected readonly selected = computed(() => {
    const results = this.groups().flatMap((group) => group.results);
    return results.find(({ key }) => key === this.highlighted()) ?? results[0];
  });

  protected pickTab(id: string): void {
    this.tab.set(id as SearchTab);
  }

  protected close(): void {
    this.ui.searchOpen.set(false);
  }

  protected run(result: Result): void {
    const find = this.query();
    this.close();
    if (result.kind === 'page') void this.ui.open(result.page.path, { find });
    else if (result.kind === 'agent') void this.ui.openAgent(result.persona.id);
    else void this.ui.openTask(result.task.id);
  }
}
