import { Component, computed, inject, input } from '@angular/core';
import { isPagePath } from '@corvelane/protocol';
import type { CommandId } from '../../app/commands/built-in-commands.ts';
import { formatChord } from '../../app/commands/chords.ts';
import { CommandRegistry } from '../../app/commands/command-registry.ts';
import { deletionLabel } from '../../app/deletion/deletion-question.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { EditorSessionService } from '../../app/sessions/editor-session-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { MENU } from '../../ui/overlays/menu.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { FocusBack } from './focus-back.ts';

interface PageAction {
  readonly label: string;
  readonly icon: string;
  readonly shortcut?: string | undefined;
  readonly destructive?: boolean;
  readonly run: () => unknown;
}

const MODES = [
  { mode: 'write', label: 'Write', icon: 'lucidePenLine' },
  { mode: 'source', label: 'Source', icon: 'lucideCode' },
  { mode: 'read', label: 'Read', icon: 'lucideBookOpen' },
] as const;

/** How the page is shown, and what can be done with it. */
@Component({
  selector: 'cvl-page-menu',
  imports: [FocusBack, IconButton, MENU, Tooltip],
  host: { class: 'contents' },
  template: `
    <button
      cvlIconButton="lucideEllipsis"
      small
      cvlFocusBack
      cvlTooltip="More actions"
      [cvlMenuTrigger]="menu"
      cvlMenuAlign="end"
    ></button>
    <ng-template #menu>
      <div cvlMenu>
        <div cvlMenuGroup="Editor mode" quiet>
          @for (choice of modes; track choice.mode) {
            <button
              cvlMenuRadio
              [icon]="choice.icon"
              [checked]="session.modeFor(islandId()) === choice.mode"
              (chosen)="session.setMode(islandId(), choice.mode)"
            >
              {{ choice.label }}
            </button>
          }
        </div>
        @for (group of groups(); track $index) {
          <hr />
          @for (action of group; track action.label) {
            <button
              cvlMenuItem
              [icon]="action.icon"
              [keys]="action.shortcut"
              [variant]="action.destructive ? 'destructive' : 'default'"
              (chosen)="afterwards(action)"
            >
              {{ action.label }}
            </button>
          }
        }
      </div>
    </ng-template>
  `,
})
export class PageMenuComponent {
  readonly islandId = input.required<string>();
  readonly path = input.required<string>();
  protected readonly session = inject(EditorSessionService);
  readonly #commands = inject(CommandRegistry);
  readonly #ui = inject(UiStateService);
  readonly #settings = inject(SettingsService);
  protected readonly modes = MODES;

  /** A folder that shows its own page has fewer of them. */
  protected readonly groups = computed((): readonly (readonly PageAction[])[] => {
    const path = this.path();
    const isPage = isPagePath(path);
    const starred = this.#settings.favorites().includes(path);
    const ofPage = (...actions: PageAction[]): PageAction[] => (isPage ? actions : []);
    return [
      [
        {
          label: 'Open to the right',
          icon: 'lucideSquareSplitHorizontal',
          run: () => this.#ui.openToRight(path),
        },
      ],
      [
        this.#command('page.rename', 'Rename', 'lucidePencil'),
        ...ofPage(
          this.#command('page.move', 'Move to…', 'lucideFolderInput'),
          this.#command('page.star', starred ? 'Remove from favorites' : 'Add to favorites', 'lucideStar'),
          { label: 'Duplicate', icon: 'lucideCopy', run: () => this.#ui.duplicatePage(path) },
        ),
      ],
      ofPage(this.#command('page.find', 'Find…', 'lucideSearch')),
      [
        this.#command('view.outline', 'Show outline', 'lucideListTree'),
        this.#command('view.info', 'Show info', 'lucideInfo'),
        this.#command('view.history', 'Show history', 'lucideHistory'),
      ],
      [
        this.#command('page.copyPath', 'Copy path', 'lucideClipboard'),
        this.#command('page.revealInNavigation', 'Reveal in navigation', 'lucideFolderTree'),
        this.#command('page.reveal', 'Reveal in Finder', 'lucideFolderOpen'),
      ],
      ofPage({
        ...this.#command('page.trash', deletionLabel(this.#settings.deleteBehaviour()), 'lucideTrash2'),
        destructive: true,
      }),
    ].filter((group) => group.length > 0);
  });

  /** Once the menu has closed and given the focus back, which may be about to go to another pane or panel. */
  protected afterwards({ run }: PageAction): void {
    queueMicrotask(run);
  }

  #command(id: CommandId, label: string, icon: string): PageAction {
    const chord = this.#commands.all().find((command) => command.id === id)?.chord;
    return { label, icon, shortcut: chord && formatChord(chord), run: () => this.#commands.runById(id) };
  }
}
