import type { AgentRun, ThreadMessage, ThreadMeta } from '@corvelane/protocol';

/** A tool result or report too long for the transcript, or the text of an attached file. */
export type KeptTextKind = 'result' | 'extract';

/** The cloud's copy of the conversations. It is told of every change at once and sends it in its own time. */
export interface ThreadRemote {
  metaWritten(meta: ThreadMeta): void;
  messagesAppended(threadId: string, messages: readonly ThreadMessage[]): void;
  messagesRewritten(threadId: string, messages: readonly ThreadMessage[]): void;
  runWritten(run: AgentRun): void;
  textWritten(threadId: string, kind: KeptTextKind, key: string, text: string): void;
  fileWritten(threadId: string, fileId: string): void;
  threadDeleted(threadId: string): void;
  /** These answer null for what it does not hold. */
  fetchText(threadId: string, kind: KeptTextKind, key: string): Promise<string | null>;
  fetchFile(threadId: string, fileId: string): Promise<Uint8Array | null>;
  /** What an agent spent this month on all devices. */
  monthSpendUsd(agentId: string): Promise<number | null>;
}
