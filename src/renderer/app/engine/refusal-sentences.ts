import type { CheckpointDecisionRefused, HoldRefusal } from '@corvelane/protocol';

const DECISIONS: Readonly<Record<CheckpointDecisionRefused, string>> = {
  decided_elsewhere: 'This change was already decided on another device.',
  page_not_synced: 'This page has not finished syncing. Try again in a moment.',
  page_deleted: 'This page was deleted.',
  file_changed: 'This file changed after the change was proposed, so it was not applied.',
  read_only: 'You can only read this workspace, so the change was not applied.',
};
export const decisionRefusedSentence = (refusal: CheckpointDecisionRefused): string => DECISIONS[refusal];

const HOLDS: Readonly<Record<HoldRefusal, string>> = { changed: 'Another device changed this just now.' };
export const holdRefusalSentence = (refusal: HoldRefusal): string => HOLDS[refusal];

export const HOLD_OVERTAKEN_SENTENCE = 'Another device changed this while this device was offline.';
