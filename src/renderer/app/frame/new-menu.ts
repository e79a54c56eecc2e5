import { Component, inject } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { MENU } from '../../ui/overlays/menu.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import type { CommandId } from '../commands/built-in-commands.ts';
import { CommandRegistry } from '../commands/command-registry.ts';

const ITEMS: readonly { label: string; icon: string; command: CommandId }[] = [
  { label: 'Chat', icon: 'lucideMessageCircle', command: 'team.newChat' },
  { label: 'Page', icon: 'lucideFilePlus', command: 'page.new' },
  { label: 'Folder', icon: 'lucideFolderPlus', command: 'folder.new' },
  { label: 'Canvas', icon: 'lucidePalette', command: 'canvas.new' },
  { label: 'Agent', icon: 'lucideUserPlus', command: 'team.newAgent' },
  { label: 'Task', icon: 'lucideListTodo', command: 'team.newTask' },
  { label: 'Project', icon: 'lucideTarget', command: 'team.newProject' },
];

@Component({
  selector: 'cvl-new-menu',
  imports: [Button, Icon, MENU, Tooltip],
  template: `
    <button cvlButton variant="ghost" aria-label="New…" cvlTooltip="New…" [cvlMenuTrigger]="menu" cvlMenuAlign="end">
      <cvl-icon name="lucidePlus" size="14" /><span class="cvl-word">New…</span>
    </button>
    <ng-template #menu>
      <div cvlMenu class="min-w-40">
        @for (item of items; track item.command) {
          <button cvlMenuItem [icon]="item.icon" (chosen)="commands.runById(item.command)">{{ item.label }}</button>
        }
      </div>
    </ng-template>
  `,
})
export class NewMenu {
  protected readonly items = ITEMS;
  protected readonly commands = inject(CommandRegistry);
}
