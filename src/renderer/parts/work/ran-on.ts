import type { Occurrence } from '@corvelane/protocol';
import type { OccurrenceCard } from './lanes.ts';

/** The device of each occurrence that another one runs. */
type Devices = ReadonlyMap<string, string>;

export function ranOnLabel({ id, status }: Pick<Occurrence, 'id' | 'status'>, devices: Devices): string | null {
  const device = devices.get(id);
  if (device === undefined) return null;
  if (status === 'running') return `Running on ${device}`;
  return status === 'waiting' ? `Waiting for you on ${device}` : `Ran on ${device}`;
}

export function withRanOn(card: OccurrenceCard, devices: Devices): OccurrenceCard {
  const ranOn = ranOnLabel(card.occurrence, devices);
  return ranOn === null ? card : { ...card, ranOn };
}
