import { Component, computed, signal } from '@angular/core';
import { Combobox } from '../ui/controls/combobox.ts';
import { COMMAND } from '../ui/overlays/command.ts';
import { DatePicker } from '../ui/controls/date-picker.ts';
import { Field } from '../ui/controls/field.ts';
import { Icon } from '../ui/icons/icon.ts';
import { TextInput } from '../ui/controls/input.ts';
import type { Option } from '../ui/controls/options.ts';
import { Select } from '../ui/controls/select.ts';

@Component({
  selector: 'cvl-gallery-choosing',
  imports: [Combobox, COMMAND, DatePicker, Field, Icon, Select, TextInput],
  host: { class: 'grid grid-cols-[1fr_1fr_36rem] items-start gap-x-8 gap-y-4' },
  template: `
    <div class="grid gap-4">
      <cvl-field label="Model"><button cvlSelect [options]="models" [(value)]="model"></button></cvl-field>
      <cvl-field label="Agent" hint="Who runs it.">
        <button cvlSelect [options]="agents" [(value)]="agent" placeholder="Nobody">
          <ng-template let-option>
            <span class="cvl-avatar" aria-hidden="true">{{ option.label[0] }}</span>
            <span class="cvl-label">{{ option.label }}</span>
          </ng-template>
        </button>
      </cvl-field>
    </div>
    <div class="grid gap-4">
      <cvl-field label="Folder">
        <input
          cvlInput
          [cvlCombobox]="folders"
          cvlComboboxLabel="Folders"
          cvlComboboxEmpty="Creates a new folder"
          placeholder="Folder name"
          [value]="folder()"
          (input)="folder.set($any($event.target).value)"
        />
      </cvl-field>
      <cvl-field label="Date"><cvl-date-picker [(value)]="date" /></cvl-field>
      <output class="text-muted-foreground"
        >{{ model() }} · {{ agent() }} · {{ folder() }} · {{ date()?.toDateString() }}</output
      >
    </div>
    <div class="overflow-hidden rounded-xl border bg-popover shadow-dialog">
      <div
        cvlCommand
        [(search)]="query"
        [filter]="rank.keepAll"
        [cvlCommandRank]="found()"
        #rank="cvlCommandRank"
        cvlKeyboardNav
      >
        <div class="cvl-command-bar">
          <cvl-icon name="lucideSearch" />
          <input cvlCommandInput aria-label="Command" placeholder="Type a command…" />
          <kbd class="cvl-key">esc</kbd>
        </div>
        <div cvlCommandList aria-label="Commands" class="h-60">
          @for (group of found(); track group.name) {
            <div [cvlCommandGroup]="group.name">
              @for (command of group.commands; track command) {
                <button cvlCommandItem [value]="command" (chosen)="ran.set(command)">
                  <span class="cvl-label">{{ command }}</span>
                </button>
              }
            </div>
          }
          <p *cvlCommandEmpty class="px-2.5 py-1 text-muted-foreground">No command matches that.</p>
        </div>
      </div>
      <output class="block px-4.5 py-2 text-meta text-muted-foreground">{{ ran() }}</output>
    </div>
  `,
})
export class ChoosingSection {
  protected readonly models: Option[] = [
    { value: 'default', label: 'Workspace default' },
    { value: 'm3', label: 'Meridian 3', detail: '200k', group: 'Corvelane' },
    { value: 'm3s', label: 'Meridian 3 small', detail: '64k', group: 'Corvelane' },
    { value: 'old', label: 'Meridian 2', group: 'Earlier', disabled: true },
    { value: 'local', label: 'Local', group: 'This computer' },
  ];
  protected readonly model = signal<string | null | undefined>('default');
  protected readonly agents: Option[] = ['Scout', 'Quill', 'Tally'].map((label) => ({
    value: label.toLowerCase(),
    label,
  }));
  protected readonly agent = signal<string | null | undefined>(null);
  protected readonly folders: Option[] = ['Launch', 'Launch/Reviewers', 'Notes', 'Suppliers'].map((label) => ({
    value: label,
    label,
  }));
  protected readonly folder = signal('');
  protected readonly date = signal<Date | null>(new Date(2026, 2, 5));

  readonly #commands = [
    { name: 'Navigate', commands: ['Go to Home', 'Go to Inbox', 'Go to Team', 'Go to Tasks'] },
    {
      name: 'Page',
      commands: ['New page', 'Rename the open page', 'Find in the open page', 'Move the open page to the trash'],
    },
  ];
  protected readonly query = signal('');
  protected readonly ran = signal('Nothing run');
  protected readonly found = computed(() => {
    const fits = (command: string): boolean => command.toLowerCase().includes(this.query().toLowerCase());
    return this.#commands
      .map((group) => ({ ...group, commands: group.commands.filter(fits) }))
      .filter((group) => group.commands.length);
  });
}
