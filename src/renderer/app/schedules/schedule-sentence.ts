import type { EventSubscription } from '@corvelane/protocol';
import { cronToHuman } from '@corvelane/protocol/util/schedule-words';
import { triggersSentence, upperFirst } from './event-triggers.ts';
import { whenLabel } from './when-label.ts';

/** A task, a routine, or anything else that runs by itself. */
export interface Scheduled {
  /** A cron expression of five fields. */
  schedule?: string | undefined;
  /** For a single run. */
  at?: string | undefined;
  on?: readonly EventSubscription[] | undefined;
}

/** The one line that says when something runs. */
export function scheduleSentence({ schedule, at, on }: Scheduled = {}): string {
  const triggers = triggersSentence(on, { lowercaseFirst: true });
  if (schedule) return triggers ? `${cronToHuman(schedule)}, ${triggers}` : cronToHuman(schedule);
  if (at) return `Once, ${whenLabel(at)}`;
  return triggers ? upperFirst(triggers) : 'No schedule';
}
