import { Component, computed, inject, input } from '@angular/core';
import { MarkdownPipe } from '../../../app/markdown/markdown-pipe.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { TIMELINE_MARKER } from '../../../ui/agents/timeline-marker.ts';
import { CHAT } from '../chat-around.ts';
import { textsOf, type TranscriptEntry } from './transcript-model.ts';

function headingOf({ digest, relayed, relayedOf, relayedNoticeKind }: TranscriptEntry): [icon: string, words: string] {
  if (digest) return ['lucideScissors', 'Earlier messages summarized'];
  switch (relayed) {
    case 'notice':
      return relayedNoticeKind === 'proposal'
        ? ['lucideShieldAlert', 'A proposal came back']
        : ['lucideCircleHelp', 'A question came back'];
    case 'decision':
      return ['lucideCircleCheck', 'Decided'];
    case 'project':
      return ['lucideTarget', relayedOf === 'event' ? 'Woke on an event' : 'Project created'];
    case 'follow-up':
      return ['lucideAlarmClock', 'Follow-up'];
    case 'report':
    case undefined:
      return ['lucideCornerDownLeft', 'Reported back'];
  }
}

/** A message that came into the conversation from elsewhere. */
@Component({
  selector: 'cvl-relayed-note',
  imports: [Icon, MarkdownPipe, TIMELINE_MARKER],
  host: { class: 'grid gap-2 text-ui text-muted-foreground' },
  template: `
    <div timelineMarker variant="separator">
      <cvl-icon timelineMarkerIcon [name]="heading()[0]" size="14" />
      <span timelineMarkerContent>{{ heading()[1] }}</span>
    </div>
    @for (part of parts(); track $index) {
      @if (entry().digest) {
        <div class="cvl-md text-meta" [innerHTML]="part.text | markdown"></div>
      } @else if (part.body) {
        <details class="cvl-report">
          <summary data-report-row>
            <cvl-icon name="lucideChevronRight" size="12" /><span class="cvl-label">{{ part.lead }}</span>
          </summary>
          <div class="cvl-md" data-report-body [innerHTML]="part.body | markdown"></div>
        </details>
      } @else {
        <p>
          <span class="whitespace-pre-wrap">{{ part.text }}</span>
          @if (asker(); as thread) {
            <button class="cvl-link ms-1" (click)="chat.openThread(thread)">open conversation</button>
          }
        </p>
      }
    }
  `,
})
export class RelayedNote {
  readonly entry = input.required<TranscriptEntry>();
  protected readonly chat = inject(CHAT);
  protected readonly heading = computed(() => headingOf(this.entry()));
  protected readonly parts = computed(() => {
    const isReport = this.entry().relayed === 'report';
    return textsOf(this.entry()).map((text) => (isReport ? relayedSplit(text) : { text, lead: '', body: '' }));
  });
  /** Where the question or proposal stands. */
  protected readonly asker = computed(() => {
    const { relayedThreadId: threadId, relayedAgentId: agentId } = this.entry();
    return threadId && agentId ? { threadId, agentId } : null;
  });
}

/** A report says in its first line what came out. */
function relayedSplit(report: string): { text: string; lead: string; body: string } {
  const text = report.trim();
  const end = text.indexOf('\n');
  return end < 0
    ? { text, lead: text, body: '' }
    : { text, lead: text.slice(0, end).trimEnd(), body: text.slice(end).trim() };
}
