/*
 * Shows the state of a thread as a badge with a fixed word and tone, both looked up in one table;
 * only `working` adds a spinner.
 */
import { Component, computed, input } from '@angular/core';
import type { ProjectThreadState } from '@corvelane/protocol';
import { Badge, type BadgeTone } from './badge.ts';

/**
 * Typed as a full record, so a state added to the protocol fails to compile until it has an entry
 * here. `working` and `done` share a tone and differ by word and spinner.
 */
const LOOKS: Record<ProjectThreadState, { word: string; tone: BadgeTone }> = {
  working: { word: 'Working', tone: 'soft' },
  waiting: { word: 'Waiting for you', tone: 'warning' },
  done: { word: 'Done', tone: 'soft' },
  stopped: { word: 'Stopped', tone: 'warning' },
  failed: { word: 'Failed', tone: 'destructive' },
};

@Component({
  selector: 'cvl-thread-state-badge',
  imports: [Badge],
  host: { class: 'contents' },
  template: `
    <span [cvlBadge]="look().tone">
      @if (state() === 'working') {
        <i class="cvl-spinner"></i>
      }
      {{ look().word }}
    </span>
  `,
})
export class ThreadStateBadgeComponent {
  readonly state = input.required<ProjectThreadState>();
  protected readonly look = computed(() => LOOKS[this.state()]);
}
