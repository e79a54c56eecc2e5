import { afterNextRender, Component, computed, inject, Injector, linkedSignal } from '@angular/core';
import { COMMAND } from '../../ui/overlays/command.ts';
import { DIALOG } from '../../ui/overlays/dialog.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { formatChord } from '../commands/chords.ts';
import { type AppCommand, CommandRegistry } from '../commands/command-registry.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { paletteGroups } from './palette-groups.ts';

/** Finds and runs any command by a few letters. */
@Component({
  selector: 'cvl-command-palette',
  imports: [COMMAND, DIALOG, Icon],
  template: `
    <ng-template
      [cvlDialog]="ui.paletteOpen"
      (closed)="ui.paletteOpen.set(false)"
      label="Command palette"
      size="md"
      [closeButton]="false"
      flush
    >
      <div
        cvlCommand
        cvlKeyboardNav
        [(search)]="query"
        [filter]="rank.keepAll"
        [cvlCommandRank]="groups()"
        #rank="cvlCommandRank"
      >
        <div class="cvl-command-bar">
          <cvl-icon name="lucideSearch" />
          <input cvlCommandInput data-palette-input aria-label="Command" placeholder="Type a command…" />
          <kbd class="cvl-key">esc</kbd>
        </div>
        <div cvlCommandList aria-label="Commands">
          @for (group of groups(); track group.label) {
            <div [cvlCommandGroup]="group.label">
              @for (command of group.commands; track command.id) {
                <button cvlCommandItem [value]="command.id" (chosen)="run(command)">
                  @if (searching()) {
                    <span class="w-18 shrink-0 text-meta text-muted-foreground">{{ command.group }}</span>
                  }
                  <span class="cvl-label">{{ command.title }}</span>
                  @if (command.chord; as chord) {
                    <kbd class="cvl-key" aria-hidden="true">{{ formatChord(chord) }}</kbd>
                  }
                </button>
              }
            </div>
          }
          <p *cvlCommandEmpty class="px-2.5 py-1 text-muted-foreground">No command matches that.</p>
        </div>
      </div>
    </ng-template>
  `,
})
export class CommandPaletteComponent {
  protected readonly ui = inject(UiStateService);
  protected readonly formatChord = formatChord;
  readonly #commands = inject(CommandRegistry);
  readonly #injector = inject(Injector);
  /** Empty each time the palette opens. */
  protected readonly query = linkedSignal({ source: this.ui.paletteOpen, computation: () => '' });
  protected readonly searching = computed(() => this.query().trim() !== '');
  protected readonly groups = computed(() =>
    paletteGroups(this.#commands.available(), this.#commands.recentIds(), this.query()),
  );

  protected run(command: AppCommand): void {
    this.ui.paletteOpen.set(false);
    // The focus has then returned to where the command is to act, and what the command opens can take it.
    afterNextRender(() => this.#commands.run(command), { injector: this.#injector });
  }
}
