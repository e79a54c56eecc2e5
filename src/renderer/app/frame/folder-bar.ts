import { Component, computed, inject } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';
import { CommandRegistry } from '../commands/command-registry.ts';
import { EngineService } from '../engine/engine-service.ts';

/** Says for all pages at once that the workspace's folder is not where it was. */
@Component({
  selector: 'cvl-folder-bar',
  imports: [Button],
  template: `
    @if (sentence(); as sentence) {
      <div class="cvl-editor-notice" role="alert">
        <span>{{ sentence }}</span>
        <button cvlButton size="sm" variant="outline" (click)="commands.runById('workspace.switch')">
          Choose folder
        </button>
        @if (engine.missingFolder()?.emptied) {
          <button cvlButton size="sm" variant="ghost" (click)="engine.confirmEmptied()">It is empty</button>
        }
      </div>
    }
  `,
})
export class FolderBar {
  protected readonly engine = inject(EngineService);
  protected readonly commands = inject(CommandRegistry);
  protected readonly sentence = computed(() => {
    const missing = this.engine.missingFolder();
    if (!missing) return null;
    const folder = `The folder “${this.engine.workspaceName()}”`;
    return missing.emptied
      ? `${folder} is empty. Were its files moved away?`
      : `${folder} is not where it was. Your text is kept on this device.`;
  });
}
