import { Directive, input } from '@angular/core';

type Align = 'start' | 'end';
export type BubbleVariant = 'default' | 'secondary' | 'muted' | 'tinted' | 'outline' | 'ghost' | 'destructive';

// The stylesheet reads the attributes of the message or bubble around a piece.

@Directive({
  selector: '[cvlMessage], cvl-message',
  host: { 'data-slot': 'message', '[attr.data-align]': 'align()', '[attr.align]': 'null' },
})
export class Message {
  readonly align = input<Align>('start');
}

@Directive({ selector: '[cvlMessageGroup], cvl-message-group', host: { 'data-slot': 'message-group' } })
export class MessageGroup {}

@Directive({ selector: '[cvlMessageContent], cvl-message-content', host: { 'data-slot': 'message-content' } })
export class MessageContent {}

@Directive({ selector: '[cvlMessageFooter], cvl-message-footer', host: { 'data-slot': 'message-footer' } })
export class MessageFooter {}

@Directive({
  selector: '[cvlBubble], cvl-bubble',
  host: {
    'data-slot': 'bubble',
    '[attr.data-variant]': 'variant()',
    '[attr.data-align]': 'align()',
    '[attr.align]': 'null',
  },
})
export class Bubble {
  readonly variant = input<BubbleVariant>('default');
  readonly align = input<Align>('start');
}

@Directive({ selector: '[cvlBubbleGroup], cvl-bubble-group', host: { 'data-slot': 'bubble-group' } })
export class BubbleGroup {}

@Directive({ selector: '[cvlBubbleContent], cvl-bubble-content', host: { 'data-slot': 'bubble-content' } })
export class BubbleContent {}

/** Small answers that overlap the bubble's edge. */
@Directive({
  selector: '[cvlBubbleReactions], cvl-bubble-reactions',
  host: {
    'data-slot': 'bubble-reactions',
    '[attr.data-side]': 'side()',
    '[attr.data-align]': 'align()',
    '[attr.align]': 'null',
  },
})
export class BubbleReactions {
  readonly side = input<'top' | 'bottom'>('bottom');
  readonly align = input<Align>('end');
}

export const MESSAGE = [
  Message,
  MessageGroup,
  MessageContent,
  MessageFooter,
  Bubble,
  BubbleGroup,
  BubbleContent,
  BubbleReactions,
] as const;
