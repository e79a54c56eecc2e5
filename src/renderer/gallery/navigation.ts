import { Component, computed, signal } from '@angular/core';
import { Divider } from '../ui/layout/divider.ts';
import { Icon } from '../ui/icons/icon.ts';
import { SIDEBAR } from '../ui/layout/sidebar.ts';
import type { TabMove, TopTab } from '../ui/tabs/tab-order.ts';
import { TABS } from '../ui/tabs/tabs.ts';
import { TOGGLE } from '../ui/controls/toggle.ts';
import { TopTabsComponent } from '../ui/tabs/top-tabs.ts';
import { ViewTabsComponent } from '../ui/tabs/view-tabs.ts';

@Component({
  selector: 'cvl-gallery-navigation',
  imports: [Divider, Icon, SIDEBAR, TABS, TOGGLE, TopTabsComponent, ViewTabsComponent],
  host: { class: 'flex h-64 items-stretch' },
  template: `
    <nav class="flex-none" [style.width.px]="width()" aria-label="Example">
      <div cvlSidebarSection><b>Files</b></div>
      <button cvlSidebarRow><cvl-icon name="lucideHouse" />Home</button>
      <button cvlSidebarRow active><cvl-icon name="lucideFileText" size="14" />Launch plan</button>
      <button cvlSidebarRow depth="1"><cvl-icon name="lucideFileText" size="14" />Press kit</button>
      <button cvlSidebarRow depth="2"><cvl-icon name="lucideFileText" size="14" />Shortlist</button>
    </nav>
    <cvl-divider
      label="Width of the sidebar"
      [value]="width()"
      [min]="160"
      [max]="320"
      (valueChange)="width.set($event)"
    />
    <div class="flex min-w-0 flex-1 flex-col">
      <cvl-top-tabs
        ariaLabel="Open documents"
        fluid
        closable
        pinnable
        reorderable
        dragScope="gallery"
        [tabs]="documents()"
        [value]="open()"
        (valueChange)="open.set($event)"
        (closed)="close($event)"
        (pinChange)="pin($event.value, $event.pinned)"
        (moved)="move($event)"
      />
      <div
        class="flex flex-1 flex-wrap content-start items-center gap-5 rounded-xl border bg-background p-4 shadow-sheet"
      >
        <div cvlTabs [value]="tab()" (valueChange)="tab.set($event)">
          <div cvlTabList aria-label="Task views">
            <button cvlTab="board"><cvl-icon name="lucideListTodo" size="14" />Board</button>
            <button cvlTab="list">List</button>
            <button cvlTab="projects" [disabled]="true">Projects</button>
            <button cvlTab="routines">Routines</button>
          </div>
          <p cvlTabPanel="board" class="p-2">The board.</p>
          <p cvlTabPanel="list" class="p-2">The list.</p>
          <p cvlTabPanel="routines" class="p-2">The routines.</p>
        </div>
        <div cvlTabs [value]="every()" (valueChange)="every.set($event)">
          <div cvlTabList variant="track" aria-label="How often" class="w-70">
            <button cvlTab="daily">Daily</button><button cvlTab="weekly">Weekly</button
            ><button cvlTab="monthly">Monthly</button>
          </div>
        </div>
        <cvl-view-tabs
          ariaLabel="Which activity to show"
          [tabs]="views"
          [value]="view()"
          (valueChange)="view.set($event)"
        />
        <div cvlToggleGroup value="left" [nullable]="false" aria-label="Alignment">
          <button cvlToggleItem value="left" aria-label="Left"><cvl-icon name="lucideAlignLeft" size="14" /></button>
          <button cvlToggleItem value="center" aria-label="Centre">
            <cvl-icon name="lucideAlignCenter" size="14" />
          </button>
        </div>
        <button cvlToggle state="on">Follow</button>
        <cvl-top-tabs ariaLabel="Team views" [tabs]="team" [value]="null" />
      </div>
    </div>
  `,
})
export class NavigationSection {
  protected readonly width = signal(200);
  protected readonly tab = signal('board');
  protected readonly every = signal('weekly');
  protected readonly view = signal('all');
  protected readonly views = [
    { value: 'all', label: 'All', tooltip: 'Everything that was synced' },
    { value: 'problems', label: 'Problems', icon: 'lucideTriangleAlert' },
  ];
  protected readonly team: TopTab[] = [
    { value: 'agents', label: 'Agents', icon: 'lucideUsers', count: 5 },
    { value: 'skills', label: 'Skills', icon: 'lucideSparkles', count: 0 },
  ];

  readonly #documents = signal<readonly TopTab[]>([
    { value: 'a', label: 'Roadmap', icon: 'lucideFileText', pinned: true },
    { value: 'b', label: 'Launch plan', icon: 'lucideFileText' },
    { value: 'c', label: 'Stand layout', icon: 'lucidePalette', iconTint: 'var(--cvl-file-canvas)' },
    { value: 'd', label: 'Shortlist for the six reviewers', iconText: '🌙' },
  ]);
  protected readonly documents = computed(() =>
    this.#documents().toSorted((a, b) => Number(b.pinned ?? false) - Number(a.pinned ?? false)),
  );
  protected readonly open = signal('b');

  protected close(value: string): void {
    this.#documents.update((tabs) => tabs.filter((tab) => tab.value !== value));
  }

  protected pin(value: string, pinned: boolean): void {
    this.#documents.update((tabs) => tabs.map((tab) => (tab.value === value ? { ...tab, pinned } : tab)));
  }

  protected move({ value, before }: TabMove): void {
    const moved = this.documents().find((tab) => tab.value === value)!;
    const others = this.documents().filter((tab) => tab !== moved);
    const at = before === null ? others.length : others.findIndex((tab) => tab.value === before);
    this.#documents.set(others.toSpliced(at, 0, moved));
  }
}
