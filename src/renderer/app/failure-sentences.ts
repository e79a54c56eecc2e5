import {
  ENGINE_EXITED,
  ENGINE_FAILED,
  type EngineNotice,
  HISTORY_MIGRATION_FAILED,
  PROTOCOL_MISMATCH,
  REPLICA_MIGRATION_FAILED,
  WRITTEN_BY_NEWER_APP,
} from '@corvelane/protocol/ipc/engine-notices';
import { errorCode, type RefusalCode } from '@corvelane/protocol/ipc/rpc-error';
import { pageBasename } from '@corvelane/protocol/util/names';
import { isObject, textField } from '@corvelane/protocol/util/objects';
import { ownEntry } from '@corvelane/protocol/util/schema';
import { CODE_IN_MESSAGE } from '@corvelane/shared/bad-payload';

/** A sentence with {name} needs to know the path; without one the failure's own message says more. */
const SENTENCES: Readonly<Partial<Record<RefusalCode, string>>> = {
  file_not_found: '“{name}” no longer exists.',
  name_taken: '“{name}” already exists there.',
  stale_overwrite: 'Another program saved “{name}” just now. Try again.',
  undo_drifted: 'That change to “{name}” cannot be undone, because it was edited again since.',
  undo_not_canvas: 'That change cannot be undone, because “{name}” is no longer a valid canvas.',
  invalid_params: 'That action does not apply to this item.',
  routine_running: 'This routine is already running.',
  unknown_agent: 'That agent no longer exists.',
  agent_inactive: 'This agent is inactive. Switch it back on from its agent page.',
  offer_not_open: 'That offer was already answered.',
  offer_not_found: 'That offer is no longer in this conversation.',
  task_not_found: 'That task no longer exists.',
  occurrence_not_found: 'That run is no longer here.',
  occurrence_not_in_review: 'This run is not waiting for a review any more.',
  occurrence_not_awaiting_person: 'This run is not waiting for you any more.',
  occurrence_not_failed: 'Only a failed run can be retried.',
  occurrence_not_cancellable: 'Only a failed or waiting run can be canceled.',
  occurrence_step_has_no_run: 'This step has not started, so there is nothing to send changes to.',
  occurrence_run_not_found: 'The run this step was continuing is no longer in the history.',
  run_not_found: 'That run is no longer in the history.',
  thread_unreadable: 'Corvelane cannot read this conversation. Its files were left as they are.',
  registration_inactive: 'This is paused in the cloud. Approve it again first.',
  run_active: 'This is already running in the cloud.',
  schedule_invalid: 'That schedule is not valid.',
  signed_out: 'Sign in to continue this conversation.',
  cloud_unreachable: 'Corvelane Cloud cannot be reached. Try again when you are back online.',
  permission_denied: 'Your account does not have permission to do that in this workspace.',
  provider_key_missing: 'The cloud key this conversation runs on was removed.',
  catalog_unreachable: 'Templates could not be loaded. Check your connection and try again.',
};

/** What to tell the person about anything that was thrown. */
export function errorSentence(failure: unknown): string {
  const message = failure instanceof Error ? failure.message : String(failure);
  // The shell refused what the page sent; its own words are for developers.
  if (failure instanceof Error && CODE_IN_MESSAGE.test(message)) return 'Corvelane rejected a request from this page.';
  const sentence = ownEntry(SENTENCES, errorCode(failure) ?? '');
  if (!sentence?.includes('{name}')) return sentence ?? message;
  const path = isObject(failure) ? textField(failure['data'], 'path') : undefined;
  return path === undefined ? message : sentence.replace('{name}', () => pageBasename(path));
}

const ENGINE_FAILURES: Readonly<Record<string, string>> = {
  [HISTORY_MIGRATION_FAILED]: "This workspace's history could not be upgraded. Nothing was changed.",
  [REPLICA_MIGRATION_FAILED]: "This workspace's sync data could not be upgraded. Nothing was changed.",
  [WRITTEN_BY_NEWER_APP]:
    'This workspace was last opened with a newer version of Corvelane. Update the app to open it. Nothing was changed.',
};

export function engineUnavailableSentence({ code, reason, sentence }: Omit<EngineNotice, 'exitCode'>): string {
  if (sentence) return sentence;
  if (code === ENGINE_EXITED) return 'The workspace engine stopped.';
  if (code === ENGINE_FAILED) return ownEntry(ENGINE_FAILURES, reason ?? '') ?? 'The workspace could not be opened.';
  if (code === PROTOCOL_MISMATCH) {
    return 'This window and the workspace engine are different versions of the app. Quit and open it again.';
  }
  return 'The workspace engine did not start.';
}
