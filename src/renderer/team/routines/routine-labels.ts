import type { Persona } from '@corvelane/protocol';
import { shortCronLabel } from '@corvelane/protocol/util/schedule-words';
import { triggersSentence } from '../../app/schedules/event-triggers.ts';

type Routine = NonNullable<Persona['routine']>;

/** When a routine runs, short enough for a card. */
export function routineLabel({ schedule, on }: Routine): string {
  if (schedule) return shortCronLabel(schedule);
  return triggersSentence(on ?? []) ?? 'No schedule';
}
