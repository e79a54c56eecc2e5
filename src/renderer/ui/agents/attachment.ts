import { Directive, HOST_TAG_NAME, inject, input } from '@angular/core';

export type AttachmentState = 'idle' | 'uploading' | 'processing' | 'done' | 'error';

/** A file that goes with a message. Its pieces style themselves by the card's state, size and orientation. */
@Directive({
  selector: '[cvlAttachmentCard], cvl-attachment-card',
  host: {
    'data-slot': 'attachment',
    '[attr.data-state]': 'state()',
    '[attr.data-size]': 'size()',
    '[attr.data-orientation]': 'orientation()',
  },
})
export class AttachmentCard {
  readonly state = input<AttachmentState>('done');
  readonly size = input<'default' | 'sm' | 'xs'>('default');
  readonly orientation = input<'horizontal' | 'vertical'>('horizontal');
}

/** The file's picture, or the icon of its kind. */
@Directive({
  selector: '[cvlAttachmentMedia], cvl-attachment-media',
  host: { 'data-slot': 'attachment-media', '[attr.data-variant]': 'variant()' },
})
export class AttachmentMedia {
  readonly variant = input<'icon' | 'image'>('icon');
}

@Directive({ selector: '[cvlAttachmentContent], cvl-attachment-content', host: { 'data-slot': 'attachment-content' } })
export class AttachmentContent {}

@Directive({ selector: '[cvlAttachmentTitle], cvl-attachment-title', host: { 'data-slot': 'attachment-title' } })
export class AttachmentTitle {}

@Directive({
  selector: '[cvlAttachmentDescription], cvl-attachment-description',
  host: { 'data-slot': 'attachment-description' },
})
export class AttachmentDescription {}

@Directive({ selector: '[cvlAttachmentActions], cvl-attachment-actions', host: { 'data-slot': 'attachment-actions' } })
export class AttachmentActions {}

@Directive({
  selector: 'button[cvlAttachmentAction]',
  host: {
    'data-slot': 'attachment-action',
    class: 'cvl-button',
    'data-variant': 'ghost',
    'data-size': 'icon-xs',
    '[attr.type]': 'type()',
  },
})
export class AttachmentAction {
  readonly type = input('button');
}

/** Lies over the card, so that all of it can be pressed; the actions stay above it. */
@Directive({
  selector: 'button[cvlAttachmentTrigger], a[cvlAttachmentTrigger]',
  host: { 'data-slot': 'attachment-trigger', '[attr.type]': 'type()' },
})
export class AttachmentTrigger {
  readonly type = input(inject(HOST_TAG_NAME) === 'button' ? 'button' : undefined);
}

@Directive({ selector: '[cvlAttachmentGroup], cvl-attachment-group', host: { 'data-slot': 'attachment-group' } })
export class AttachmentGroup {}

export const ATTACHMENT = [
  AttachmentCard,
  AttachmentMedia,
  AttachmentContent,
  AttachmentTitle,
  AttachmentDescription,
  AttachmentActions,
  AttachmentAction,
  AttachmentTrigger,
  AttachmentGroup,
] as const;
