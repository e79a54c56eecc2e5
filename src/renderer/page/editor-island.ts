import { Component, computed, DestroyRef, effect, ElementRef, inject, input, signal, viewChild } from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { NavigationService } from '../app/navigation/navigation-service.ts';
import { EditorWorkspaceService } from '../app/panes/editor-workspace-service.ts';
import type { EditorIsland } from '../app/panes/panes.ts';
import { EditorSessionService } from '../app/sessions/editor-session-service.ts';
import { EditorHostComponent } from '../parts/editor/host/editor-host.ts';
import { toggled } from '../ui/behaviour/toggled.ts';
import { Button } from '../ui/controls/button.ts';
import { MENU } from '../ui/overlays/menu.ts';
import type { TabMove } from '../ui/tabs/tab-order.ts';
import { TopTabsComponent } from '../ui/tabs/top-tabs.ts';
import { type ContentKind, contentKind, nodeAt } from '../parts/files/content-kind.ts';
import { ContentOutlet } from './content-outlet.ts';
import { PLUGINS_IN_PAGE } from './plugins-in-page.ts';
import { tabOf } from './tab-of.ts';
import { EditorToolbarComponent } from './toolbar/editor-toolbar.ts';

/** One pane: its tabs, once there is a choice, and what the active one opens. */
@Component({
  selector: 'cvl-editor-island',
  imports: [Button, ContentOutlet, EditorHostComponent, EditorToolbarComponent, MENU, TopTabsComponent],
  host: {
    'data-editor-island': '',
    '[class.cvl-island-active]': 'isActive() && workspace.state().islands.length > 1',
    '(focusin)': 'activate()',
  },
  template: `
    @let path = island().activePath;
    @if (island().tabs.length > 1 || workspace.state().islands.length > 1) {
      <cvl-top-tabs
        ariaLabel="Open documents in this pane"
        fluid
        closable
        pinnable
        reorderable
        [dragScope]="island().id"
        [tabs]="tabs()"
        [value]="path"
        (valueChange)="select($event)"
        (closed)="close($event)"
        (pinChange)="workspace.pin(island().id, $event.value, $event.pinned)"
        (moved)="move($event)"
      />
    }
    <div class="cvl-island">
      @let kind = activeContent();
      @if (kind === 'canvas' || kind === 'plugin' || kind === 'file') {
        <h1 class="sr-only">{{ title() }}</h1>
      }
      @switch (kind) {
        @case ('page') {
          <cvl-editor-toolbar [islandId]="island().id" [path]="path" />
          <cvl-editor-host
            [islandId]="island().id"
            [path]="path"
            [cvlContextMenu]="pluginMenu"
            [cvlContextMenuData]="{ $implicit: 'editor-context' }"
            [cvlContextMenuDisabled]="!plugins.menus('editor-context').length"
          />
        }
        @case ('file') {
          <div
            class="cvl-content"
            [cvlContextMenu]="pluginMenu"
            [cvlContextMenuData]="{ $implicit: 'file-context' }"
            [cvlContextMenuDisabled]="!plugins.menus('file-context').length"
          >
            <ng-container cvlContent="file" [islandId]="island().id" [path]="path" />
          </div>
        }
        @default {
          @if (activePluginView(); as view) {
            <div class="cvl-content-bar">
              <span class="cvl-label">{{ view.title }}</span>
              <button cvlButton variant="ghost" size="sm" (click)="openAsText(path)">Open as text</button>
            </div>
          }
          <div class="cvl-content">
            <ng-container
              [cvlContent]="kind"
              [islandId]="island().id"
              [path]="path"
              [pluginView]="activePluginView()"
              (openAsText)="openAsText(path)"
            />
          </div>
        }
      }
    </div>
    <input #image hidden type="file" accept="image/*" aria-label="Picture" (change)="imagePicked(image)" />
    <ng-template #pluginMenu let-place>
      <div cvlMenu>
        @for (item of plugins.menus(place); track item.pluginId + ':' + item.command) {
          <button cvlMenuItem (chosen)="plugins.invoke(item.pluginId, item.command)">{{ item.title }}</button>
        }
      </div>
    </ng-template>
  `,
})
export class EditorIslandComponent {
  readonly island = input.required<EditorIsland>();

  protected readonly workspace = inject(EditorWorkspaceService);
  protected readonly plugins = inject(PLUGINS_IN_PAGE);
  readonly #engine = inject(EngineService);
  readonly #navigation = inject(NavigationService);
  readonly #session = inject(EditorSessionService);
  private readonly image = viewChild.required<ElementRef<HTMLInputElement>>('image');

  /** What the person wants to see as text here, though there is a view for it. */
  readonly #asText = signal<ReadonlySet<string>>(new Set());
  protected readonly tabs = computed(() =>
    this.island().tabs.map((tab) =>
      tabOf(tab, this.contentFor(tab.path), this.#nodeAt(tab.path), this.plugins.viewForFile(tab.path)?.icon),
    ),
  );
  protected readonly title = computed(
    () => this.tabs().find(({ value }) => value === this.island().activePath)?.label ?? '',
  );
  protected readonly activeContent = computed(() => this.contentFor(this.island().activePath));
  protected readonly activePluginView = computed(() =>
    this.activeContent() === 'plugin' ? this.plugins.viewForFile(this.island().activePath) : null,
  );

  constructor() {
    // Before anything in the pane hears of the press, so that a command pressed there acts on this pane's page.
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const press = (): void => this.activate();
    host.addEventListener('pointerdown', press, { capture: true });
    inject(DestroyRef).onDestroy(() => host.removeEventListener('pointerdown', press, { capture: true }));
    effect(() => {
      const hasText = ['page', 'directory'].includes(this.activeContent());
      if (this.#session.imageRequest.takeFor(this.island().id) && hasText) this.image().nativeElement.click();
    });
  }

  isActive(): boolean {
    return this.workspace.activeIslandId() === this.island().id;
  }

  contentFor(path: string): ContentKind {
    return contentKind(path, {
      node: this.#nodeAt(path),
      hasPluginView: this.plugins.viewForFile(path) !== null,
      asText: this.#asText().has(path),
    });
  }

  protected activate(): void {
    void this.#navigation.activateEditorIsland(this.island().id);
  }

  protected select(path: string): void {
    void this.#navigation.selectEditorTab(this.island().id, path);
  }

  protected close(path: string): void {
    // With the strip of tabs goes what had the focus, and the text that is left takes it.
    if (this.island().tabs.length === 2) this.#session.expectWriter();
    void this.#navigation.closeEditorTab(this.island().id, path);
    this.#asText.update((paths) => toggled(paths, path, false));
  }

  protected move({ value, before }: TabMove): void {
    const others = this.island().tabs.filter((tab) => tab.path !== value);
    const index = before === null ? others.length : others.findIndex((tab) => tab.path === before);
    if (index >= 0) this.workspace.moveTab(this.island().id, value, index);
  }

  protected openAsText(path: string): void {
    this.#asText.update((paths) => toggled(paths, path, true));
  }

  protected imagePicked(chooser: HTMLInputElement): void {
    const file = chooser.files?.[0];
    if (file) this.#session.insertImageFile(this.island().id, file);
    // So that the same picture can be chosen again.
    chooser.value = '';
  }

  #nodeAt(path: string) {
    return nodeAt(this.#engine.tree(), path);
  }
}
