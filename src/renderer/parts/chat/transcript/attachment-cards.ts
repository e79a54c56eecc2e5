import { Component, computed, input, output } from '@angular/core';
import { parseAttachmentUrl } from '@corvelane/protocol/model/threads/attachments';
import { ATTACHMENT } from '../../../ui/agents/attachment.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import type { EntryAttachment } from './transcript-model.ts';

export const isImage = ({ mediaType }: EntryAttachment): boolean => mediaType.startsWith('image/');

/** A file that is only shown here, because its message is not stored yet, can be looked at when it is an image. */
export function canOpen(attachment: EntryAttachment): boolean {
  const { kind, path, url } = attachment;
  if (kind === 'mention') return Boolean(path);
  return parseAttachmentUrl(url) !== null || (isImage(attachment) && /^(blob|data):/.test(url));
}

function actionLabel(attachment: EntryAttachment): string {
  const { kind, name } = attachment;
  if (kind === 'mention') return `Open ${name}`;
  return isImage(attachment) ? `View ${name}` : `Reveal ${name} in Finder`;
}

/** The files and documents that go with a person's message. */
@Component({
  selector: 'cvl-attachment-cards',
  imports: [ATTACHMENT, Icon, Tooltip],
  host: { class: 'flex flex-wrap justify-end gap-2' },
  template: `
    @for (card of cards(); track card.item.url + card.item.name) {
      <div
        cvlAttachmentCard
        [size]="card.image ? 'default' : 'sm'"
        [orientation]="card.image ? 'vertical' : 'horizontal'"
      >
        <div cvlAttachmentMedia [variant]="card.image ? 'image' : 'icon'">
          @if (card.image) {
            <img [src]="card.item.url" [alt]="card.item.name" />
          } @else {
            <cvl-icon [name]="card.item.kind === 'mention' ? 'lucideFileText' : 'lucideFile'" size="14" />
          }
        </div>
        <div cvlAttachmentContent>
          <span cvlAttachmentTitle>{{ card.item.name }}</span>
        </div>
        @if (card.action) {
          <button
            cvlAttachmentTrigger
            [attr.aria-label]="card.action"
            [cvlTooltip]="card.item.name"
            (click)="open.emit(card.item)"
          ></button>
        }
      </div>
    }
  `,
})
export class AttachmentCardsComponent {
  readonly items = input.required<readonly EntryAttachment[]>();
  readonly open = output<EntryAttachment>();
  protected readonly cards = computed(() =>
    this.items().map((item) => ({ item, image: isImage(item), action: canOpen(item) ? actionLabel(item) : null })),
  );
}
