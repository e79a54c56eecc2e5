import { errorCode, ownEntry, RpcError, type RefusalCode, type SyncFailure } from '@corvelane/protocol';
import { errorSentence } from '../failure-sentences.ts';
import { syncFailureSentence } from './sync-status.ts';

const TOO_LARGE = 'It is too large for the cloud.';

const REFUSALS: Readonly<Partial<Record<RefusalCode | 'outside_workspace' | '413', string>>> = {
  invalid_name: 'The name is not one the cloud accepts.',
  name_unavailable: 'Something else in that folder already has the name.',
  name_required: 'Type a name for the copy.',
  file_in_use: 'The file is still open in another app.',
  id_unavailable: 'The cloud already knows a page by that id.',
  not_found: 'The cloud no longer has it.',
  not_a_folder: 'The destination is not a folder.',
  root_folder: 'The root folders cannot be changed.',
  folder_cycle: 'A folder cannot be moved into itself.',
  permission_denied: 'You may not change this workspace.',
  command_id_reused: 'The change was already sent once.',
  workspace_deleted: 'The workspace was deleted.',
  version_conflict: 'This conversation changed on the server, so a turn from this device was not sent.',
  snapshot_required: 'The cloud asked this device to start over from a fresh copy.',
  quota_exceeded: 'The workspace is out of storage.',
  outside_workspace: "This item is outside the workspace's folders, so it wasn't downloaded.",
  file_too_large: TOO_LARGE,
  /** The status of a refusal that says no more, as the activity log keeps it. */
  '413': TOO_LARGE,
  rate_limited: 'The cloud asked this device to slow down. The change goes with the next sync.',
};

/** Why the cloud refused something; a code without a sentence stands for itself. */
export const cloudRefusalSentence = (code: string): string => ownEntry(REFUSALS, code) ?? code;

export function cloudOutcomeSentence(outcome: { refused: string } | { failed: SyncFailure }): string {
  if ('refused' in outcome) return cloudRefusalSentence(outcome.refused);
  return outcome.failed === 'unreachable'
    ? 'Corvelane Cloud cannot be reached. Try again when you are back online.'
    : syncFailureSentence(outcome.failed);
}

/** For an answer to an item that needs attention, when it could not be carried out. */
export function attentionErrorSentence(failure: unknown): string {
  const refusal = failure instanceof RpcError && ownEntry(REFUSALS, errorCode(failure) ?? '');
  return refusal || errorSentence(failure);
}
