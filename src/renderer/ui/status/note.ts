import { Directive, input } from '@angular/core';

/** What came of an action, or what to know before the next one, in a sentence beside it. */
@Directive({
  selector: '[cvlNote]',
  host: {
    class: 'cvl-note',
    '[attr.data-tone]': 'tone()',
    '[attr.role]': "tone() === 'error' ? 'alert' : 'status'",
  },
})
export class Note {
  readonly tone = input('plain', { alias: 'cvlNote', transform: (tone: NoteTone | '') => tone || 'plain' });
}
export type NoteTone = 'plain' | 'success' | 'warning' | 'error';
