import { Component } from '@angular/core';
import { AgentAvatarComponent } from '../ui/agents/agent-avatar.ts';
import type { AgentIdentity } from '../ui/agents/agent-identity.ts';
import { Badge } from '../ui/status/badge.ts';
import { FILE_KIND_ICONS, fileKindColor, type FileKind } from '../ui/format/files.ts';
import { lucideName } from '../ui/icons/icon-name.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Progress, ProgressRing } from '../ui/status/progress.ts';
import { ThreadStateBadgeComponent } from '../ui/status/thread-state-badge.ts';

@Component({
  selector: 'cvl-gallery-marks',
  imports: [AgentAvatarComponent, Badge, Icon, Progress, ProgressRing, ThreadStateBadgeComponent],
  host: { class: 'contents' },
  template: `
    <div class="flex flex-wrap items-center gap-x-3 gap-y-2.5">
      <span cvlBadge>Paused</span>
      <span cvlBadge="muted">Muted</span>
      <span cvlBadge="accent">Running</span>
      <span cvlBadge="success">Connected</span>
      <span cvlBadge="warning"><cvl-icon name="lucideShieldAlert" size="12" />Needs review</span>
      <span cvlBadge="destructive">Failed</span>
      <span cvlBadge="outline">Personal</span>
    </div>
    <div class="flex flex-wrap items-center gap-x-3 gap-y-2.5">
      @for (state of states; track state) {
        <cvl-thread-state-badge [state]="state" />
      }
    </div>
    <div class="flex flex-wrap items-center gap-x-3 gap-y-2.5">
      <span class="cvl-chip">#launch</span>
      <span class="cvl-chip" data-shown="hover">#launch <cvl-icon name="lucideX" size="12" /></span>
      <span class="cvl-mention"><cvl-icon name="lucideFileText" size="12" />&#64;Launch plan</span>
      <span class="cvl-key">⌘N</span>
      <span class="cvl-key">esc</span>
    </div>
    <div class="flex flex-wrap items-center gap-x-3 gap-y-2.5">
      @for (agent of agents; track agent.id) {
        <cvl-agent-avatar [agent]="agent" />
      }
      <cvl-agent-avatar [agent]="agents[0]!" size="md" />
      <cvl-agent-avatar [agent]="agents[1]!" size="lg" />
      <cvl-agent-avatar [agent]="agents[3]!" size="lg" />
      <cvl-agent-avatar [agent]="agents[0]!" flat /> Scout
      <span class="cvl-avatar" data-kind="person">M</span>
      <span class="cvl-avatar"><cvl-icon name="lucideWrench" size="12" /></span>
      <span class="flex-1"></span>
      <cvl-progress class="w-30" [value]="40" aria-label="Copying" />
      <cvl-progress class="w-30" aria-label="Looking" />
      <cvl-progress-ring [value]="62" aria-label="Context used" />
      <i class="cvl-spinner"></i>
    </div>
    <div class="flex flex-wrap items-center gap-x-3.5 gap-y-1.5 text-meta">
      @for (file of files; track file.kind) {
        <span class="flex items-center gap-1.5">
          <cvl-icon [name]="file.icon" size="14" [style.color]="file.color" />{{ file.kind }}
        </span>
      }
    </div>
  `,
})
export class MarksSection {
  protected readonly states = ['working', 'waiting', 'done', 'stopped', 'failed'] as const;
  protected readonly agents: AgentIdentity[] = [
    { id: 'agt_1', name: 'Scout', icon: 'compass', color: '#ea580c' },
    { id: 'agt_2', name: 'Quill', icon: 'feather', color: '#2563eb' },
    { id: 'agt_3', name: 'Nora', color: '#0d9488' },
    { id: 'agt_4', name: 'Page' },
  ];
  protected readonly files = Object.entries(FILE_KIND_ICONS).map(([kind, { icon }]) => ({
    kind,
    icon: lucideName(icon),
    color: fileKindColor(kind as FileKind),
  }));
}
