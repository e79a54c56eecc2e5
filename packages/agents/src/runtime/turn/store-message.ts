/*
 * Stores the person's message with its uploads and mentioned paths. The uploads come first because
 * the message carries their parts. Their text is extracted after the message is appended, so a
 * failure there leaves the message in the thread.
 */
import type { ThreadMessage } from '@corvelane/protocol';
import { userMessage } from '../../threads/messages/messages.ts';
import { mentionPart, storeUploads } from '../attachments/uploads.ts';
import type { OpenRun } from './open-run.ts';
import type { AgentTurnParams } from './turn-params.ts';

/** Keeps what the person said, with the files that came along. */
export async function storeMessage(
  { attachments = [], contextPaths = [], prompt, store }: AgentTurnParams,
  { identity, setup, run }: OpenRun,
): Promise<ThreadMessage> {
  const uploads = await storeUploads(setup.files, attachments);
  const files = [...uploads.parts, ...contextPaths.map(mentionPart)];
  const message = userMessage(prompt, { runId: run.id, at: identity.startedAt }, files);
  await store.appendMessage(identity.threadId, message);
  await uploads.extractText();
  return message;
}
