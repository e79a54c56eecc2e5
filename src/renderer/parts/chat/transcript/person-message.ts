import { Component, computed, inject, input } from '@angular/core';
import { BRIDGE } from '../../../app/bridge.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { DialogService } from '../../../ui/overlays/dialog.ts';
import { ClockLabelPipe, ClockTitlePipe } from '../../../ui/format/time-pipes.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { MESSAGE } from '../../../ui/agents/message.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import { AttachmentCardsComponent, canOpen, isImage } from './attachment-cards.ts';
import { CHAT } from '../chat-around.ts';
import { ImageViewDialogComponent, type ViewedImage } from './image-view.ts';
import { type KnownMention, MENTION_ICONS, splitMentions } from '../composer/mentions.ts';
import { type EntryAttachment, textsOf, type TranscriptEntry } from './transcript-model.ts';

/** What the person wrote, with the names in it as ways to what they mean. */
@Component({
  selector: 'cvl-person-message',
  imports: [AttachmentCardsComponent, ClockLabelPipe, ClockTitlePipe, Icon, MESSAGE, Tooltip],
  host: { class: 'block', role: 'group', 'aria-label': 'You' },
  template: `
    <div cvlMessage align="end">
      <div cvlMessageContent>
        @for (segments of texts(); track $index) {
          <div cvlBubble variant="secondary">
            <!-- prettier-ignore -->
            <div cvlBubbleContent class="whitespace-pre-wrap">@for (segment of segments; track $index) {@if (segment.mention; as mention) {<button
              class="cvl-mention"
              [cvlTooltip]="hintOf(mention)"
              (click)="chat.openMention(mention)"
            ><cvl-icon [name]="icons[mention.kind]" size="12" />{{ segment.text }}</button>} @else {{{ segment.text }}}}</div>
          </div>
        }
        @if (cards().length) {
          <cvl-attachment-cards data-message-attachments [items]="cards()" (open)="openAttachment($event)" />
        }
        @if (entry().at; as at) {
          <div cvlMessageFooter data-message-time [cvlTooltip]="at | clockTitle">{{ at | clockLabel }}</div>
        }
      </div>
    </div>
  `,
})
export class PersonMessage {
  readonly entry = input.required<TranscriptEntry>();

  protected readonly chat = inject(CHAT);
  protected readonly icons = MENTION_ICONS;
  readonly #engine = inject(EngineService);
  readonly #dialogs = inject(DialogService);
  readonly #bridge = inject(BRIDGE);

  readonly #pages = computed(() =>
    this.entry().attachments.flatMap(({ path, name }): KnownMention[] =>
      path === undefined ? [] : [{ kind: 'page', label: name, target: path }],
    ),
  );
  protected readonly texts = computed(() => {
    const known: KnownMention[] = [
      ...this.#pages(),
      ...this.#engine.personas().map(({ id, name }) => ({ kind: 'agent' as const, label: name, target: id })),
      ...this.#engine.skills().map(({ key }) => ({ kind: 'skill' as const, label: key, target: key })),
    ];
    return textsOf(this.entry()).map((text) => splitMentions(text, known));
  });
  /** Without the documents that the text names already. */
  protected readonly cards = computed(() => {
    const segments = splitMentions(textsOf(this.entry()).join('\n'), this.#pages());
    const named = new Set(segments.map(({ mention }) => mention?.target));
    return this.entry().attachments.filter(({ path }) => path === undefined || !named.has(path));
  });

  protected hintOf({ kind, target }: KnownMention): string {
    if (kind === 'page') return `Open ${target}`;
    return kind === 'agent' ? 'Open this agent' : 'Open this skill';
  }

  protected openAttachment(attachment: EntryAttachment): void {
    if (!canOpen(attachment)) return;
    const { kind, path, url, name } = attachment;
    if (kind === 'mention') this.chat.openPage(path!);
    else if (!isImage(attachment)) void this.#bridge.revealAttachmentInFolder(url);
    else void this.#dialogs.open<void, ViewedImage>(ImageViewDialogComponent, { context: { url, name }, size: 'lg' });
  }
}
