import { Component, inject, signal } from '@angular/core';
import { EditorWorkspaceService } from '../app/panes/editor-workspace-service.ts';
import type { EditorIsland } from '../app/panes/panes.ts';
import { EditorIslandComponent } from './editor-island.ts';
import { PaneEdge } from './pane-edge.ts';

/** The panes side by side, with edges between them that can be moved. */
@Component({
  selector: 'cvl-editor-workspace',
  imports: [EditorIslandComponent, PaneEdge],
  host: { class: 'cvl-panes', '[style.--panes]': 'workspace.state().islands.length' },
  template: `
    @let islands = workspace.state().islands;
    @for (island of islands; track island.id; let index = $index) {
      @if (islands[index - 1]; as left) {
        <cvl-pane-edge
          [left]="left"
          [right]="island"
          (pulled)="pull.set({ left: left.id, right: island.id, weight: $event })"
        />
      }
      <div class="cvl-pane" data-editor-island-frame [style.flex-grow]="shareOf(island)">
        <cvl-editor-island [island]="island" />
      </div>
    }
  `,
})
export class EditorWorkspaceComponent {
  protected readonly workspace = inject(EditorWorkspaceService);
  /** The edge that is being dragged. */
  protected readonly pull = signal<{ left: string; right: string; weight: number } | null>(null);

  /** In percent, since shares that add up to a little less than 1 would leave a gap. */
  protected shareOf({ id, weight }: EditorIsland): number {
    const pull = this.pull();
    const gained = id === pull?.left ? pull.weight : id === pull?.right ? -pull.weight : 0;
    return (weight + gained) * 100;
  }
}
