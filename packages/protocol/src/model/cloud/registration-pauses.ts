import type { Registration } from './cloud-registrations.ts';

/** Whether the work rests because the person switched it off, and not for a reason of the cloud's own. */
export const pausedByPerson = ({ status, pauseReason }: Pick<Registration, 'status' | 'pauseReason'>): boolean =>
  status === 'paused' && pauseReason === 'person';
