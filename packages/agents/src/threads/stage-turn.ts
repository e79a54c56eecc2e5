/*
 * Stores a person's turn without running it: first the meta with title and choices, then the
 * attachments, then the message that refers to them, and last the extracted text. These are
 * separate writes, so a failure midway leaves the earlier ones in place.
 */
import type { AttachmentUpload, EngineClient, Persona, ThreadMessage, ThreadMeta } from '@corvelane/protocol';
import { mentionPart, storeUploads } from '../runtime/attachments/uploads.ts';
import { titleFor } from '../runtime/run/run-record.ts';
import { hiddenStub } from './meta-changes.ts';
import type { ThreadStore } from './store.ts';
import { userMessage } from './transcript.ts';

export interface StagedTurn {
  readonly threadId: string;
  readonly persona: Pick<Persona, 'id'>;
  readonly prompt: string;
  readonly attachments?: readonly AttachmentUpload[] | undefined;
  /** Pages that the person mentioned. */
  readonly contextPaths?: readonly string[] | undefined;
  /** The empty text lets go of the conversation's model. */
  readonly modelRef?: string | undefined;
  readonly connectorsOff?: readonly string[] | undefined;
  readonly webOff?: boolean | undefined;
  /** Null: no folder limit. */
  readonly scopeFolders?: readonly string[] | null | undefined;
}

/** Writes what the person said into a conversation whose next turn runs in the cloud, which then takes it from there. */
export async function stageTurn(
  { store, engine }: { store: ThreadStore; engine: EngineClient },
  turn: StagedTurn,
): Promise<ThreadMessage> {
  const { threadId, persona, prompt, attachments = [], contextPaths = [] } = turn;
  const at = new Date().toISOString();
  const title = titleFor({ prompt, attachments, contextPaths });
  await store.changeMeta(threadId, (meta) => {
    // Dropping `hidden` turns a stub that only held choices into a listed conversation. A title
    // already there wins, and the stub's empty one gives way to the new.
    const { hidden: _, ...listed } = meta ?? hiddenStub(threadId, persona.id, at);
    return { ...listed, title: listed.title || title, updatedAt: at, ...choicesOf(turn) };
  });
  const uploads = await storeUploads({ engine, store, threadId }, attachments);
  // There is no runId in this metadata, so userMessage makes a random id. It puts these parts
  // ahead of the prompt.
  const message = userMessage(prompt, { at }, [...uploads.parts, ...contextPaths.map(mentionPart)]);
  await store.appendMessage(threadId, message);
  await uploads.extractText();
  return message;
}

/**
 * An absent field adds no key and leaves the stored value alone, while a key set to undefined
 * clears it. So an empty modelRef gives runModelRef undefined and a null scopeFolders lifts the
 * folder limit, but webOff false is stored as false.
 */
function choicesOf({ modelRef, connectorsOff, webOff, scopeFolders }: StagedTurn): Partial<ThreadMeta> {
  return {
    ...(modelRef !== undefined && { runModelRef: modelRef || undefined }),
    ...(connectorsOff && { connectorsOff: [...connectorsOff] }),
    ...(webOff !== undefined && { webOff }),
    ...(scopeFolders !== undefined && { scopeFolders: scopeFolders ? [...scopeFolders] : undefined }),
  };
}
