import { Component, inject } from '@angular/core';
import { BRIDGE } from '../app/bridge.ts';
import { Button } from '../ui/controls/button.ts';
import { Field } from '../ui/controls/field.ts';
import { Icon } from '../ui/icons/icon.ts';
import { TextInput } from '../ui/controls/input.ts';
import { Panel } from '../ui/layout/panel.ts';
import { ImportOutcome } from './import-outcome.ts';
import { OnboardingState } from './onboarding-state.ts';

@Component({
  selector: 'cvl-folder-step',
  imports: [Button, Field, Icon, ImportOutcome, Panel, TextInput],
  host: { class: 'cvl-ask' },
  template: `
    <h1>Where should your files live?</h1>
    <p class="cvl-lead">
      Corvelane keeps your pages as files in one folder on your computer. You can put it anywhere, including a cloud
      drive.
    </p>
    <div cvlPanel class="cvl-answer">
      <cvl-field label="Folder">
        <input
          cvlInput
          cvlInputSize="lg"
          data-answer
          class="font-mono"
          spellcheck="false"
          autocomplete="off"
          [value]="state.folder()"
          [disabled]="state.workspaceReady()"
          (input)="state.folder.set($any($event.target).value)"
        />
      </cvl-field>
      @if (state.workspaceReady()) {
        <p class="flex items-center gap-1.5 text-primary"><cvl-icon name="lucideCheck" size="14" />Workspace ready</p>
        @if (state.notesBeside(); as count) {
          <p role="status">
            This folder holds {{ count }} {{ count === 1 ? 'page' : 'pages' }} already. Corvelane can copy them into
            your workspace, and leaves the originals as they are.
          </p>
        }
        <cvl-import-outcome />
      } @else {
        <button cvlButton variant="ghost" edge="start" [disabled]="state.busy()" (click)="choosePath()">
          <cvl-icon name="lucideFolderOpen" size="14" />Choose another folder…
        </button>
      }
    </div>
  `,
})
export class FolderStepComponent {
  protected readonly state = inject(OnboardingState);
  readonly #bridge = inject(BRIDGE);

  async choosePath(): Promise<void> {
    const path = await this.#bridge.pickWorkspaceFolder();
    if (path !== null) this.state.folder.set(path);
  }
}
