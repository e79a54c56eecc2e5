import {
  lucideBug,
  lucideCheck,
  lucideCircleCheck,
  lucideCircleQuestionMark,
  lucideClipboardList,
  lucideFlame,
  lucideInfo,
  lucideList,
  lucidePencil,
  lucideQuote,
  lucideTriangleAlert,
  lucideX,
  lucideZap,
} from '@ng-icons/lucide';

interface CalloutLook {
  readonly icon: string;
  readonly tone: 'note' | 'tip' | 'warn' | 'danger' | 'quote';
}

const NOTE: CalloutLook = { icon: lucidePencil, tone: 'note' };

const LOOKS: readonly (readonly [types: string, tone: CalloutLook['tone'], icon: string])[] = [
  ['abstract summary tldr', 'note', lucideClipboardList],
  ['info', 'note', lucideInfo],
  ['todo', 'note', lucideCircleCheck],
  ['tip hint important', 'tip', lucideFlame],
  ['success check done', 'tip', lucideCheck],
  ['question help faq', 'warn', lucideCircleQuestionMark],
  ['warning caution attention', 'warn', lucideTriangleAlert],
  ['failure fail missing', 'danger', lucideX],
  ['danger error', 'danger', lucideZap],
  ['bug', 'danger', lucideBug],
  ['example', 'note', lucideList],
  ['quote cite', 'quote', lucideQuote],
];

const BY_TYPE = new Map(
  LOOKS.flatMap(([types, tone, icon]) => types.split(' ').map((type): [string, CalloutLook] => [type, { icon, tone }])),
);

/** A type that nobody knows looks like a note. */
export const calloutLook = (type: string): CalloutLook => BY_TYPE.get(type) ?? NOTE;
