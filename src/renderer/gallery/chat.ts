import { Component, signal } from '@angular/core';
import { ATTACHMENT, type AttachmentState } from '../ui/agents/attachment.ts';
import { Button } from '../ui/controls/button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { type BubbleVariant, MESSAGE } from '../ui/agents/message.ts';
import { StickToTail } from '../ui/behaviour/stick-to-tail.ts';

@Component({
  selector: 'cvl-gallery-chat',
  imports: [ATTACHMENT, Button, Icon, MESSAGE, StickToTail],
  host: { class: 'contents' },
  template: `
    <div class="grid gap-2 rounded-xl border bg-panel p-3.5">
      <div cvlMessage align="end">
        <div cvlMessageContent>
          <div cvlBubble variant="secondary">
            <div cvlBubbleContent>
              Ask <span class="cvl-mention"><cvl-icon name="lucideUsers" size="12" />&#64;Quill</span> to shorten the
              shop page.
            </div>
          </div>
          <div cvlMessageFooter>09:12</div>
        </div>
      </div>
      <div class="grid grid-cols-4 justify-items-start gap-2">
        @for (variant of variants; track variant) {
          <div cvlBubble [variant]="variant"><button cvlBubbleContent>{{ variant }}</button></div>
        }
        <div cvlBubble variant="muted">
          <div cvlBubbleContent>With an answer</div>
          <div cvlBubbleReactions>👍 2</div>
        </div>
      </div>
    </div>
    <div cvlAttachmentGroup tabindex="0" role="group" aria-label="Attachments">
      @for (state of states; track state) {
        <div cvlAttachmentCard [state]="state">
          <div cvlAttachmentMedia><cvl-icon name="lucideFileText" /></div>
          <div cvlAttachmentContent>
            <span cvlAttachmentTitle>Price list.pdf</span><span cvlAttachmentDescription>{{ state }}</span>
          </div>
          <button cvlAttachmentTrigger [attr.aria-label]="'Open Price list.pdf, ' + state"></button>
          <div cvlAttachmentActions>
            <button cvlAttachmentAction [attr.aria-label]="'Remove Price list.pdf, ' + state">
              <cvl-icon name="lucideX" size="12" />
            </button>
          </div>
        </div>
      }
    </div>
    <div class="flex items-start gap-3">
      <div cvlAttachmentCard size="sm">
        <div cvlAttachmentMedia><cvl-icon name="lucideTable" size="14" /></div>
        <div cvlAttachmentContent><span cvlAttachmentTitle>Stands.csv</span></div>
      </div>
      <div cvlAttachmentCard size="xs">
        <div cvlAttachmentMedia><cvl-icon name="lucideTable" size="14" /></div>
        <div cvlAttachmentContent><span cvlAttachmentTitle>Stands.csv</span></div>
      </div>
      <div cvlAttachmentCard orientation="vertical">
        <div cvlAttachmentMedia><cvl-icon name="lucideImage" /></div>
        <div cvlAttachmentContent><span cvlAttachmentTitle>Lamp at dusk.png</span></div>
        <div cvlAttachmentActions>
          <button cvlAttachmentAction aria-label="Remove Lamp at dusk.png">
            <cvl-icon name="lucideX" size="12" />
          </button>
        </div>
      </div>
      <div class="grid flex-1 gap-2">
        <div
          cvlStickToTail
          #tail="cvlStickToTail"
          class="h-24 overflow-auto rounded-lg border bg-background p-2"
          tabindex="0"
          role="log"
          aria-label="A text that grows"
        >
          <div>
            @for (line of lines(); track $index) {
              <p>{{ line }}</p>
            }
          </div>
        </div>
        <span class="flex items-center gap-2">
          <button cvlButton variant="outline" size="sm" (click)="grow()">Add a line</button>
          <span class="cvl-hint">{{ tail.stuck() ? 'Follows the end' : 'Stays where it is' }}</span>
        </span>
      </div>
    </div>
  `,
})
export class ChatSection {
  protected readonly variants: BubbleVariant[] = [
    'default',
    'secondary',
    'muted',
    'tinted',
    'outline',
    'ghost',
    'destructive',
  ];
  protected readonly states: AttachmentState[] = ['done', 'uploading', 'processing', 'idle', 'error'];
  protected readonly lines = signal(['First lamps leave the workshop.', 'Samples go to the six reviewers.']);

  protected grow(): void {
    this.lines.update((lines) => [...lines, `Line ${lines.length + 1}`]);
  }
}
