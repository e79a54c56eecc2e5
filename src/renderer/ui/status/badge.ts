import { Directive, input } from '@angular/core';

export type BadgeTone = 'soft' | 'accent' | 'warning' | 'success' | 'muted' | 'destructive' | 'outline';

/** A short state: "warning" waits for a person, "destructive" failed. */
@Directive({ selector: '[cvlBadge]', host: { class: 'cvl-badge', '[attr.data-tone]': 'tone()' } })
export class Badge {
  readonly tone = input('soft', { alias: 'cvlBadge', transform: (tone: BadgeTone | '') => tone || 'soft' });
}
