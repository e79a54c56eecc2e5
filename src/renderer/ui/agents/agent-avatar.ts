import { booleanAttribute, Component, computed, input } from '@angular/core';
import { type AgentIdentity, agentTint } from './agent-identity.ts';
import { isLucideIcon } from '../icons/icon-catalog.ts';
import { lucideName } from '../icons/icon-name.ts';
import { Icon } from '../icons/icon.ts';

const ICON_SIZES = { sm: 12, md: 15, lg: 20 };

/** An agent's face: its icon or initial, in its one colour. */
@Component({
  selector: 'cvl-agent-avatar',
  imports: [Icon],
  host: {
    class: 'cvl-avatar',
    '[style.--agent]': 'agent().color || tint()',
    '[attr.data-size]': 'size()',
    '[attr.data-flat]': "flat() ? '' : null",
    '[attr.role]': "flat() ? null : 'img'",
    '[attr.aria-label]': 'flat() ? null : agent().name',
    '[attr.aria-hidden]': 'flat() || null',
  },
  template: `
    @if (icon(); as icon) {
      <cvl-icon [name]="icon" [size]="iconSize()" />
    } @else {
      {{ initial() }}
    }
  `,
})
export class AgentAvatarComponent {
  readonly agent = input.required<AgentIdentity>();
  readonly size = input<'sm' | 'md' | 'lg'>('sm');
  /** Without its tile, for beside a name. */
  readonly flat = input(false, { transform: booleanAttribute });

  protected readonly tint = computed(() => agentTint(this.agent().id));
  protected readonly iconSize = computed(() => ICON_SIZES[this.size()]);
  protected readonly icon = computed(() => {
    const name = this.agent().icon && lucideName(this.agent().icon!);
    return name && isLucideIcon(name) ? name : undefined;
  });
  protected readonly initial = computed(() => this.agent().name.trim().match(/^./u)?.[0].toUpperCase() ?? '?');
}
