/*
 * Puts a person's message at the end of a stored thread and can tell later whether the same turn
 * is already there. `stageTurn` updates the meta, stores the uploads, and appends a message built
 * from their parts. `isStaged` compares the last message with a turn, so that a second try need
 * not append it again.
 */
import type { ThreadStore } from '@corvelane/agents';
import { mentionPart, storeUploads } from '@corvelane/agents/runtime/attachments/uploads';
import { titleFor } from '@corvelane/agents/runtime/run/run-record';
import { textOf, userMessage } from '@corvelane/agents/threads/messages/messages';
import { hiddenStub, type ThreadChoices } from '@corvelane/agents/threads/metas/meta-changes';
import type { AttachmentUpload, EngineClient, Persona, ThreadMessage, ThreadMeta } from '@corvelane/protocol';

export interface StagedTurn extends ThreadChoices {
  readonly threadId: string;
  readonly persona: Pick<Persona, 'id'>;
  readonly prompt: string;
  readonly attachments?: readonly AttachmentUpload[] | undefined;
  /** Pages that the person mentioned. */
  readonly contextPaths?: readonly string[] | undefined;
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
    // Taking out `hidden` covers both a fresh stub and a thread that was hidden until now.
    const { hidden: _, ...listed } = meta ?? hiddenStub(threadId, persona.id, at);
    // Order matters: an existing title wins over the new one, and the choices come last so that
    // they replace what the meta held.
    return { ...listed, title: listed.title || title, updatedAt: at, ...choicesOf(turn) };
  });
  const uploads = await storeUploads({ engine, store, threadId }, attachments);
  const message = userMessage(prompt, { at }, [...uploads.parts, ...contextPaths.map(mentionPart)]);
  await store.appendMessage(threadId, message);
  // Runs after the append, so if it fails the message is already stored and `isStaged` can find
  // it.
  await uploads.extractText();
  return message;
}

/** Whether the conversation ends with just that, said before and answered by nobody. Who tries again says it once. */
export function isStaged(messages: readonly ThreadMessage[], turn: StagedTurn): boolean {
  const last = messages.at(-1);
  const { prompt, attachments = [], contextPaths = [] } = turn;
  // One part for the text and one for each attachment and page: two files and one page make 4.
  const parts = 1 + attachments.length + contextPaths.length;
  return last?.role === 'user' && textOf(last) === prompt && last.parts.length === parts;
}

/**
 * A choice left undefined adds no key, so the meta keeps its value; an empty `modelRef` or a null
 * `scopeFolders` adds a key set to undefined, which overwrites it.
 */
function choicesOf({ modelRef, connectorsOff, webOff, scopeFolders }: ThreadChoices): Partial<ThreadMeta> {
  return {
    ...(modelRef !== undefined && { runModelRef: modelRef || undefined }),
    ...(connectorsOff && { connectorsOff: [...connectorsOff] }),
    ...(webOff !== undefined && { webOff }),
    ...(scopeFolders !== undefined && { scopeFolders: scopeFolders ? [...scopeFolders] : undefined }),
  };
}
