import { Component } from '@angular/core';
import { AgentAvatarComponent } from '../ui/agents/agent-avatar.ts';
import type { AgentIdentity } from '../ui/agents/agent-identity.ts';
import { Badge } from '../ui/status/badge.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Panel } from '../ui/layout/panel.ts';

@Component({
  selector: 'cvl-gallery-lists',
  imports: [AgentAvatarComponent, Badge, Icon, Panel],
  host: { class: 'contents' },
  template: `
    <div cvlPanel="flush">
      <button class="cvl-item">
        <cvl-agent-avatar [agent]="scout" /><span class="flex-1 truncate">Compare stand prices</span>
        <span cvlBadge="accent">Running</span><span class="cvl-hint w-16 text-end">2m</span>
      </button>
      <button class="cvl-item" data-shown="hover">
        <cvl-agent-avatar [agent]="quill" /><span class="flex-1 truncate">Shorten the shop page</span>
        <span cvlBadge="warning"><cvl-icon name="lucideShieldAlert" size="12" />Needs review</span>
        <span class="cvl-hint w-16 text-end">1h</span>
      </button>
      <button class="cvl-item">
        <cvl-agent-avatar [agent]="scout" /><span class="flex-1 truncate">Check the April budget</span>
        <span cvlBadge>Done</span><span class="cvl-hint w-16 text-end">Yesterday</span>
      </button>
    </div>
    <div class="rounded-xl border bg-background px-6 py-3.5">
      <div class="cvl-lines">
        <header><b>Recent activity</b><span class="cvl-hint">3 today</span></header>
        <button class="cvl-line-item">
          <cvl-agent-avatar [agent]="quill" />
          <span class="flex-1 truncate"><b>Quill</b> finished <i>Shorten the shop page</i></span>
          <time class="cvl-hint">1h ago</time>
        </button>
        <button class="cvl-line-item" data-shown="hover">
          <span class="cvl-avatar" data-kind="person">M</span>
          <span class="flex-1 truncate"><b>Mara Lind</b> edited <i>Launch/Launch plan.md</i></span>
          <time class="cvl-hint">2h ago</time>
        </button>
        <button class="cvl-line-item">
          <span class="cvl-avatar"><cvl-icon name="lucideWrench" size="12" /></span>
          <span class="flex-1 truncate"><b>Outside the app</b> edited <i>Weekly notes.md</i></span>
          <time class="cvl-hint">3h ago</time>
        </button>
      </div>
    </div>
    <div cvlPanel="flush">
      <table class="cvl-table">
        <thead>
          <tr>
            <th>Agent</th>
            <th>Model</th>
            <th class="end">Runs</th>
            <th class="end">Cost</th>
          </tr>
        </thead>
        <tbody>
          <tr>
            <td>Scout</td>
            <td>Meridian 3</td>
            <td class="end">48</td>
            <td class="end">$2.50</td>
          </tr>
          <tr data-shown="hover">
            <td>Quill</td>
            <td>Meridian 3 small</td>
            <td class="end">112</td>
            <td class="end">$0.940</td>
          </tr>
        </tbody>
      </table>
    </div>
    <dl class="cvl-facts">
      <dt>Path</dt>
      <dd>Launch/Launch plan.md</dd>
      <dt>Words</dt>
      <dd>1,204</dd>
    </dl>
  `,
})
export class ListsSection {
  protected readonly scout: AgentIdentity = { id: 'agt_1', name: 'Scout', icon: 'compass', color: '#ea580c' };
  protected readonly quill: AgentIdentity = { id: 'agt_2', name: 'Quill', icon: 'feather', color: '#2563eb' };
}
