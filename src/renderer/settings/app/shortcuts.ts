import { Component, computed, inject } from '@angular/core';
import { formatChord } from '../../app/commands/chords.ts';
import { CommandRegistry } from '../../app/commands/command-registry.ts';
import { keyboardShortcutList } from '../../app/menu/menu-shortcuts.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsRow, SettingsSectionComponent } from '../../ui/layout/settings.ts';

interface Shortcut {
  keys: readonly string[];
  does: string;
}

const OTHERS: readonly { title: string; shortcuts: readonly Shortcut[] }[] = [
  {
    title: 'The palette and search',
    shortcuts: [
      { keys: ['⌘K'], does: 'Open the command palette' },
      { keys: ['⌘P'], does: 'Open the command palette (same as ⌘K)' },
      { keys: ['↑', '↓'], does: 'Move through the list' },
      { keys: ['↵'], does: 'Run or open what is selected' },
      { keys: ['esc'], does: 'Close the overlay' },
    ],
  },
  {
    title: 'Editor',
    shortcuts: [
      { keys: ['⌥⇧↑'], does: 'Move the current block up' },
      { keys: ['⌥⇧↓'], does: 'Move the current block down' },
    ],
  },
  { title: 'Chat and agents', shortcuts: [{ keys: ['⌘↵'], does: 'Send the message' }] },
];

@Component({
  selector: 'cvl-shortcuts-settings',
  imports: [SettingsHeaderComponent, SettingsRow, SettingsSectionComponent],
  hostDirectives: [PageShell],
  host: { tabindex: '0' }, // nothing in it takes the focus, and it scrolls
  template: `
    <cvl-settings-header title="Keyboard shortcuts" />
    @for (group of groups(); track group.title) {
      <cvl-settings-section [title]="group.title">
        @for (shortcut of group.shortcuts; track shortcut.does) {
          <div cvlSettingsRow>
            {{ shortcut.does }}
            <span class="flex gap-1">
              @for (key of shortcut.keys; track key) {
                <kbd class="cvl-key">{{ key }}</kbd>
              }
            </span>
          </div>
        }
      </cvl-settings-section>
    }
  `,
})
export class ShortcutsSettings {
  readonly #commands = inject(CommandRegistry).all;
  protected readonly groups = computed(() => {
    const everywhere = this.#commands().flatMap(({ chord, title }) =>
      chord ? [{ keys: [formatChord(chord)], does: title }] : [],
    );
    const known = new Set(everywhere.flatMap(({ keys }) => keys));
    const menu = keyboardShortcutList()
      .filter(({ keys }) => !known.has(keys))
      .map(({ keys, does }) => ({ keys: [keys], does }));
    return [{ title: 'Everywhere', shortcuts: everywhere }, { title: 'The menu bar', shortcuts: menu }, ...OTHERS];
  });
}
