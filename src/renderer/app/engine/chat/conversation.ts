import { computed, signal } from '@angular/core';
import {
  type AgentRun,
  type Checkpoint,
  type DispatchedAction,
  errorCode,
  type PendingAction,
  type PendingQuestion,
  type RunsOn,
  sameValue,
  textField,
  type ThreadMessage,
  type ThreadMeta,
} from '@corvelane/protocol';
import { errorSentence } from '../../failure-sentences.ts';
import { isEngineGone } from '../connection/reads.ts';
import type { Answer } from '../contract.ts';
import { byFrames } from './by-frames.ts';
import { type LivePart, withCall, withReasoning, withText, withTool } from './live-parts.ts';

/** A turn began here, and its run has no id yet. */
const PENDING_RUN = Symbol('pending run');

/** What the last send carried, for another try. */
interface LastSend {
  localId: string;
  at: string;
  runsBefore: number;
  /** The engine has begun to work on it. */
  begun?: boolean;
  agentId: string;
  prompt: string;
  paths: readonly string[];
  attachments: readonly File[];
  openPath?: string | undefined;
}

/** Names what is written in a conversation that nothing was sent to yet. There is one at a time, also after a restart. */
export const NEW_CHAT = 'chat';

/** What the person settles for the coming runs of a conversation. */
interface Choices {
  /** Empty: the default model. */
  modelRef: string;
  connectorsOff: readonly string[];
  webOff: boolean;
  /** Null: no limit. */
  scopeFolders: readonly string[] | null;
}

/** One thread as the window knows it: what is stored, what streams in, and how the next run will work. */
export class ConversationState {
  readonly id: string;
  /** As stored, and what was sent since. */
  readonly messages = signal<readonly ThreadMessage[]>([]);
  readonly agentId = signal<string | null>(null);
  readonly #live = signal<readonly LivePart[]>([]);
  /** What streams in, as far as it is drawn. */
  readonly live = this.#live.asReadonly();
  readonly runs = signal<readonly AgentRun[]>([]);
  readonly run = computed(() => this.runs().at(-1) ?? null);
  readonly actions = signal<{ pending: PendingAction[]; dispatched: DispatchedAction[] }>({
    pending: [],
    dispatched: [],
  });
  readonly questions = signal<readonly PendingQuestion[]>([]);
  readonly checkpoints = signal<readonly Checkpoint[]>([]);
  readonly context = signal<Answer<'thread.context'> | null>(null);
  readonly compacting = signal(false);

  readonly modelRef = signal('');
  readonly connectorsOff = signal<readonly string[]>([]);
  readonly webOff = signal(false);
  readonly scopeFolders = signal<readonly string[] | null>(null);
  /** Chosen here, and not in the stored conversation yet. */
  #chosen: Partial<Choices> = {};
  readonly runsOn = signal<RunsOn>('device');

  readonly inFlight = signal(0);
  readonly sending = computed(() => this.inFlight() > 0);
  readonly sendError = signal<string | null>(null);
  readonly sendErrorCode = signal<string | null>(null);
  readonly waitingNote = signal<string | null>(null);
  lastSend: LastSend | null = null;

  /** What has streamed in. Much may come between two frames. */
  #arrived: readonly LivePart[] = [];
  readonly #drawLive = byFrames(() => this.#live.set(this.#arrived));
  /** The run whose parts are live. */
  readonly #liveRun = signal<string | typeof PENDING_RUN | null>(null);

  readonly #beganHere: boolean;
  /** Names what is written here and not sent. */
  readonly writtenAs = computed(() => (this.#beganHere && !this.runs().length && !this.sending() ? NEW_CHAT : this.id));

  /** One that `beganHere` is nowhere else before its first run. */
  constructor(id: string, { beganHere = false } = {}) {
    this.id = id;
    this.#beganHere = beganHere;
  }

  /** The last message did not get as far as a run. One that did is not to be sent twice. */
  get isUnsent(): boolean {
    return this.lastSend !== null && !this.lastSend.begun;
  }

  appendLocal(message: ThreadMessage): void {
    this.messages.update((messages) => [...messages, message]);
  }

  dropLocal(localId: string): void {
    this.messages.update((messages) => messages.filter(({ id }) => id !== localId));
  }

  appendText(text: string): void {
    this.waitingNote.set(null);
    this.#arrive((parts) => withText(parts, text));
  }

  appendReasoning(text: string, receivedAt = Date.now()): void {
    this.#arrive((parts) => withReasoning(parts, text, receivedAt));
  }

  appendTool(callId: string, name: string, args: string, receivedAt = Date.now()): void {
    this.#arrive((parts) => withTool(parts, { callId, name, args, receivedAt }));
  }

  progressTool(callId: string, { inputChars, title }: { inputChars?: number | undefined; title?: string | undefined }) {
    const change = {
      ...(inputChars !== undefined && { inputChars }),
      ...(title !== undefined && { progress: title }),
    };
    this.#arrive((parts) => withCall(parts, callId, change));
  }

  finishTool(callId: string, output: string, errorText: string): void {
    const state = errorText ? 'error' : 'done';
    this.#arrive((parts) => withCall(parts, callId, { state, output, errorText }));
  }

  noteRun(run: AgentRun): void {
    this.runs.update((runs) => [...runs.filter(({ id }) => id !== run.id), run]);
    if (run.status !== 'running') return;
    if (this.#liveRun() === PENDING_RUN && this.lastSend) this.lastSend.begun = true;
    this.#liveRun.set(run.id);
  }

  /** A run that began elsewhere takes an idle conversation; a turn that began here keeps it. */
  claimRun(runId: string): void {
    if (this.#liveRun() === null) this.#liveRun.set(runId);
  }

  clearSendError(): void {
    this.sendError.set(null);
    this.sendErrorCode.set(null);
  }

  failSend(sentence: string, code: string | null): void {
    this.sendError.set(sentence);
    this.sendErrorCode.set(code);
  }

  /** Takes over what the engine has stored. What still streams in stays until the transcript holds it. */
  show(meta: ThreadMeta, messages: readonly ThreadMessage[], runs: readonly AgentRun[]): void {
    const covered = this.transcriptCovers(runs);
    this.agentId.set(meta.agentId);
    this.messages.set([...messages, ...this.#onItsWay(messages)]);
    this.runs.set([...runs]);
    const { lastSend } = this;
    // What failed came after the message had arrived and begun a run, which says how to go on.
    if (this.sendError() !== null && lastSend && holds(messages, lastSend) && runs.length > lastSend.runsBefore) {
      this.lastSend = null;
      this.clearSendError();
    }
    if (covered) this.#endLive();
    this.runsOn.set(meta.runsOn ?? 'device');
    const { runModelRef: modelRef = '', connectorsOff = [], webOff = false, scopeFolders = null } = meta;
    const stored: Choices = { modelRef, connectorsOff, webOff, scopeFolders };
    const isStored = ([key, value]: [string, unknown]): boolean => sameValue(value, stored[key as keyof Choices]);
    this.#chosen = Object.fromEntries(Object.entries(this.#chosen).filter((choice) => !isStored(choice)));
    this.#settle({ ...stored, ...this.#chosen });
  }

  /** What is being sent, as long as nobody has taken it: the cloud may take its time. */
  #onItsWay(stored: readonly ThreadMessage[]): readonly ThreadMessage[] {
    const { lastSend } = this;
    if (!lastSend || lastSend.begun || !this.sending() || holds(stored, lastSend)) return [];
    return this.messages().filter(({ id }) => id === lastSend.localId);
  }

  /** Holds from the next message on, whatever is read of the conversation before it is stored there. */
  choose(choices: Partial<Choices>): void {
    this.#chosen = { ...this.#chosen, ...choices };
    this.#settle(choices);
  }

  /** What is stored holds again as soon as it is read. */
  dropChoices(): void {
    this.#chosen = {};
  }

  #settle({ modelRef, connectorsOff, webOff, scopeFolders }: Partial<Choices>): void {
    if (modelRef !== undefined) this.modelRef.set(modelRef);
    if (connectorsOff !== undefined) this.connectorsOff.set(connectorsOff);
    if (webOff !== undefined) this.webOff.set(webOff);
    if (scopeFolders !== undefined) this.scopeFolders.set(scopeFolders);
  }

  /** The engine is back, and does not know the message that it was being sent. */
  noteUnsent(): void {
    if (this.lastSend && isEngineGone(this.sendErrorCode())) this.failSend('Your message was not sent.', null);
  }

  transcriptCovers(runs: readonly AgentRun[]): boolean {
    const live = this.#liveRun();
    return live === null || runs.some(({ id, status }) => id === live && status !== 'running');
  }

  /** One turn that begins in this window: the engine answers `start` when the run has ended. */
  async turn(start: () => Promise<AgentRun>, after: () => Promise<void>): Promise<void> {
    this.inFlight.update((turns) => turns + 1);
    this.#clearLive();
    this.#liveRun.set(PENDING_RUN);
    this.clearSendError();
    try {
      const run = await start();
      this.noteRun(run);
      this.#liveRun.set(run.id);
      this.lastSend = null;
      await after();
      this.#endLive();
    } catch (error) {
      this.failSend(errorSentence(error), errorCode(error) ?? null);
      // What a run said stays until the transcript tells what became of it.
      if (this.#liveRun() === PENDING_RUN) this.#liveRun.set(null);
      throw error;
    } finally {
      this.inFlight.update((turns) => turns - 1);
    }
  }

  #arrive(change: (parts: readonly LivePart[]) => readonly LivePart[]): void {
    this.#arrived = change(this.#arrived);
    this.#drawLive();
  }

  #clearLive(): void {
    this.#arrived = [];
    this.#live.set([]);
  }

  #endLive(): void {
    this.#clearLive();
    this.#liveRun.set(null);
  }
}

const holds = (messages: readonly ThreadMessage[], { at, prompt }: LastSend): boolean =>
  messages.some(
    ({ role, parts, metadata }) =>
      role === 'user' &&
      (metadata?.at ?? '') >= at &&
      parts.every((part) => textField(part, 'type') !== 'text' || textField(part, 'text') === prompt),
  );
