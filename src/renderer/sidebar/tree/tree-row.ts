import { Component, computed, inject, input } from '@angular/core';
import { fileDisplayName, fileKindColor, nodeIcon } from '../../ui/format/files.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { PLUGINS_IN_TREE } from '../../parts/files/plugins-in-tree.ts';
import { NameField } from './name-field.ts';
import type { TreeDraft } from './tree-draft.ts';
import { TreeMarks } from './tree-marks.ts';
import type { TreeRow } from '../../parts/files/tree-rows.ts';

const NAMES: Readonly<Record<TreeRow['kind'], string>> = {
  directory: 'Folder name',
  page: 'Page name',
  file: 'File name',
};

/** What stands in a line of the file tree. */
@Component({
  selector: '[cvlTreeRow]',
  imports: [Icon, NameField, Tooltip],
  template: `
    @let node = row();
    @if (node.kind === 'directory') {
      <cvl-icon class="cvl-chevron" [name]="node.collapsed ? 'lucideChevronRight' : 'lucideChevronDown'" size="12" />
    } @else {
      <i class="cvl-chevron"></i>
    }
    @if (node.icon) {
      <span class="cvl-own-icon" aria-hidden="true">{{ node.icon }}</span>
    } @else {
      <cvl-icon [name]="icon()" size="14" [style.color]="tint()" />
    }
    @if (naming(); as draft) {
      <input [attr.aria-label]="nameOf()" [placeholder]="nameOf()" [cvlNameField]="draft" />
    } @else {
      @if (marks.unreadMark(node); as mark) {
        <i class="cvl-unread" role="img" [cvlTooltip]="mark.tooltip" [style.--agent]="mark.tint"></i>
      } @else if (marks.folderMark(node); as mark) {
        <i class="cvl-unread" data-inside [style.--agent]="mark.tint"></i>
      }
      <span class="cvl-label" cvlTooltipWhenCut [cvlTooltip]="label()">{{ label() }}</span>
      @if (marks.unsyncedMark(node); as mark) {
        <span role="img" [cvlTooltip]="mark.tooltip"
          ><cvl-icon class="text-destructive" name="lucideCloudOff" size="14"
        /></span>
      }
    }
  `,
})
export class TreeRowView {
  readonly row = input.required<TreeRow>({ alias: 'cvlTreeRow' });
  /** The name that is being typed in this row. */
  readonly naming = input<TreeDraft | null>(null);

  protected readonly marks = inject(TreeMarks);
  readonly #plugins = inject(PLUGINS_IN_TREE);
  protected readonly nameOf = computed(() => {
    const { kind, fileType } = this.row();
    return fileType === 'canvas' ? 'Canvas name' : NAMES[kind];
  });
  protected readonly label = computed(() => fileDisplayName(this.row().name, this.row().fileType));
  readonly #decoration = computed(() =>
    this.row().kind === 'directory' ? null : this.#plugins.treeDecoration(this.row().path),
  );
  protected readonly tint = computed(() => this.#decoration()?.color ?? fileKindColor(this.row().fileType));
  protected readonly icon = computed(() => {
    const row = this.row();
    if (row.kind === 'directory' && !row.collapsed) return 'lucideFolderOpen';
    return this.#decoration()?.icon ?? nodeIcon(row);
  });
}
