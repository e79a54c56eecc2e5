import { ThreadStore } from '@corvelane/agents/threads/store';
import type { Occurrence } from '@corvelane/protocol';
import { FileFollowUps } from '../follow-ups.ts';
import { currentStep, withStep } from '../occurrences/steps.ts';
import { FileOccurrenceStore } from '../occurrences/store.ts';
import { FileSwitchedOn } from '../switches/switched-on.ts';
import { BroughtConversations } from './conversations.ts';

const OFF = 'This workspace is new on this device, so its tasks start switched off.';
const STOPPED = 'This workspace is new on this device, so what was under way has stopped.';

/**
 * For a folder that this device never worked with: nothing in it goes on by itself. Its files say what another computer
 * ran, and whoever wrote them would otherwise have agents work here with the person's keys. Called before anything of it
 * starts.
 */
export async function restBroughtWork(root: string): Promise<void> {
  await FileSwitchedOn.switchAllOff(root, OFF);
  await (await FileFollowUps.open(root)).removeAll();
  await BroughtConversations.note(root, await new ThreadStore(root).threadIds());
  const occurrences = new FileOccurrenceStore(root);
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
