import type { Occurrence } from '@corvelane/protocol';
import { FileFollowUps } from '../follow-ups.ts';
import { currentStep, withStep } from '../occurrences/steps.ts';
import { FileOccurrenceStore } from '../occurrences/store.ts';
import { FileSwitchedOn } from '../switches/switched-on.ts';

const OFF = 'This workspace is new on this device, so its tasks start switched off.';
const STOPPED = 'This workspace is new on this device, so what was under way has stopped.';

/**
 * For a folder that this device never worked with: nothing in it goes on by itself. Its files say what another computer
 * ran, and whoever wrote them would otherwise have agents work here with the person's keys. Called on this device's copy
 * of them, before anything of it starts.
 */
export async function restBroughtWork(desk: string): Promise<void> {
  await FileSwitchedOn.switchAllOff(desk, OFF);
  await (await FileFollowUps.open(desk)).removeAll();
  const occurrences = new FileOccurrenceStore(desk);
  const endedAt = new Date().toISOString();
  for (const occurrence of await occurrences.live()) {
    if (waitsForVerdict(occurrence)) continue;
    await occurrences.update(occurrence.id, (live) => ({
      ...withStep(live, { state: 'failed' }, 'cancelled'),
      endedAt,
      note: STOPPED,
    }));
  }
}

/** Then it goes on by the person's word alone. */
function waitsForVerdict(occurrence: Occurrence): boolean {
  const state = currentStep(occurrence)?.state;
  return state === 'review' || state === 'awaiting-person';
}
