import type { AgentRun, ThreadMessage, ThreadMeta } from '@corvelane/protocol';

/** A tool result or report too long for the transcript, or the text of an attached file. */
export type KeptTextKind = 'result' | 'extract';

/** What changes in a conversation's folder. Each is enough to make the same change elsewhere. */
export type ThreadChange = { threadId: string } & (
  | { kind: 'meta'; meta: ThreadMeta; before: ThreadMeta | null }
  | { kind: 'append'; messages: readonly ThreadMessage[] }
  /** The whole transcript. */
  | { kind: 'rewrite'; messages: readonly ThreadMessage[] }
  | { kind: 'run'; run: AgentRun }
  | { kind: 'text'; textKind: KeptTextKind; key: string; text: string }
  | { kind: 'file'; fileId: string }
  | { kind: 'delete' }
);

/** The cloud's copy of the conversations. */
export interface ThreadRemote {
  /** Names this folder among those that hold the same conversations. Null while it follows no workspace. */
  readonly replicaId: string | null;
  /**
   * Notes that the cloud is owed the change, and then has it written here: what dies in between is made good at the next
   * start. It is sent in the remote's own time.
   */
  share<T>(change: ThreadChange, write: () => Promise<T>): Promise<T>;
  /** Sends what is owed of a conversation now, and takes what others wrote to it, unless the cloud is out of reach. */
  tellOthers(threadId: string): Promise<void>;
  /** These answer null for what it does not hold. */
  fetchText(threadId: string, kind: KeptTextKind, key: string): Promise<string | null>;
  fetchFile(threadId: string, fileId: string): Promise<Uint8Array | null>;
  /** What an agent spent this month on all devices. */
  monthSpendUsd(agentId: string): Promise<number | null>;
}
