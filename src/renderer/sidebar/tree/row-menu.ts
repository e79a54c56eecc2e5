import { Component, computed, inject, input } from '@angular/core';
import { folderOfPage } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import { formatChord } from '../../app/commands/chords.ts';
import { deletionLabel } from '../../app/deletion/deletion-question.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { MENU } from '../../ui/overlays/menu.ts';
import { PLUGINS_IN_TREE } from '../../parts/files/plugins-in-tree.ts';
import { FileTreeModel } from './file-tree-model.ts';
import { TreeEditing } from './tree-editing.ts';
import { TreeMarks } from './tree-marks.ts';
import type { TreeRow } from '../../parts/files/tree-rows.ts';

/** What can be done with a row of the tree or of the favorites. */
@Component({
  selector: 'cvl-row-menu',
  imports: [MENU],
  template: `
    @let node = liveNode();
    <div cvlMenu>
      @if (node.kind === 'directory') {
        <button cvlMenuItem (chosen)="editing.startCreate('new-page', node.path)">New page here</button>
        <button cvlMenuItem (chosen)="editing.startCreate('new-canvas', node.path)">New canvas here</button>
        <button cvlMenuItem (chosen)="editing.startCreate('new-folder', node.path)">New folder here</button>
        <hr />
      }
      <button cvlMenuItem (chosen)="ui.openInNewTab(node.path)">Open in new tab</button>
      <button cvlMenuItem (chosen)="ui.openToRight(node.path)">Open to the right</button>
      <hr />
      @if (!isFolderPage()) {
        <button cvlMenuItem [keys]="keys.rename" (chosen)="editing.startRename(node)">Rename</button>
      }
      @if (suggestion(); as name) {
        <button cvlMenuItem (chosen)="editing.renameToSuggestion(node)">Rename to {{ name }}</button>
      }
      <button cvlMenuItem [keys]="keys.move" (chosen)="editing.startMove(node)">Move to…</button>
      @if (node.kind === 'page') {
        <button cvlMenuItem (chosen)="settings.toggleFavorite(node.path)">
          {{ settings.favorites().includes(node.path) ? 'Remove from favorites' : 'Add to favorites' }}
        </button>
        <button cvlMenuItem (chosen)="ui.duplicatePage(node.path)">Duplicate</button>
      }
      <button cvlMenuItem (chosen)="bridge.revealInFinder(node.path)">Reveal in Finder</button>
      <hr />
      <button cvlMenuItem variant="destructive" [keys]="keys.delete" (chosen)="editing.deleteNode(node)">
        {{ deletionLabel(settings.deleteBehaviour()) }}
      </button>
      @if (plugins.menus('tree-context'); as entries) {
        @if (entries.length) {
          <hr />
        }
        @for (entry of entries; track $index) {
          <button cvlMenuItem (chosen)="plugins.invoke(entry.pluginId, entry.command)">{{ entry.title }}</button>
        }
      }
    </div>
  `,
})
export class RowMenu {
  readonly row = input.required<TreeRow>();
  protected readonly bridge = inject(BRIDGE);
  protected readonly ui = inject(UiStateService);
  protected readonly settings = inject(SettingsService);
  protected readonly plugins = inject(PLUGINS_IN_TREE);
  protected readonly editing = inject(TreeEditing);
  protected readonly deletionLabel = deletionLabel;
  readonly #model = inject(FileTreeModel);
  readonly #marks = inject(TreeMarks);
  protected readonly keys = {
    rename: formatChord('f2'),
    move: formatChord('mod+shift+m'),
    delete: formatChord('mod+backspace'),
  };

  /** A favorite's own row in the tree, where it has one. */
  protected readonly liveNode = computed(
    () => this.#model.visibleNodes().find(({ path }) => path === this.row().path) ?? this.row(),
  );
  /** It has the folder's name, and gets another one with the folder. */
  protected readonly isFolderPage = computed(() => folderOfPage(this.row().path) !== undefined);
  protected readonly suggestion = computed(() => this.#marks.unsyncedMark(this.liveNode())?.suggestion);
}
