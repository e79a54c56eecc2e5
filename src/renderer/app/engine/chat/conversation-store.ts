import { computed, signal } from '@angular/core';
import type { AgentRun } from '@corvelane/protocol';
import { ConversationState } from './conversation.ts';

/** Every conversation that a screen has opened, and the one that is selected. */
export class ConversationStore {
  readonly conversations = new Map<string, ConversationState>();
  readonly #selectedId = signal('');
  readonly selected = this.#selectedId.asReadonly();
  readonly current = computed(() => this.of(this.selected()));
  readonly #runningRuns = signal<ReadonlyMap<string, string>>(new Map());
  /** Known to be running: run to thread. */
  readonly runningRuns = this.#runningRuns.asReadonly();
  readonly busy = computed(() => this.isBusy(this.current()));

  constructor() {
    this.#selectNew();
  }

  of(id: string): ConversationState {
    const held = this.conversations.get(id) ?? new ConversationState(id);
    this.conversations.set(id, held);
    return held;
  }

  peek(id: string): ConversationState | null {
    return this.conversations.get(id) ?? null;
  }

  select(id: string): ConversationState {
    const conversation = this.of(id);
    this.#selectedId.set(id);
    return conversation;
  }

  #selectNew(): ConversationState {
    const conversation = new ConversationState(crypto.randomUUID(), { beganHere: true });
    this.conversations.set(conversation.id, conversation);
    return this.select(conversation.id);
  }

  /** Goes on with the model that was just in use. One that was only chosen for the next message was meant for this one. */
  newChat(defaultModelRef = ''): ConversationState {
    const before = this.current();
    const modelRef = before.modelRef() || defaultModelRef;
    before.dropChoices();
    const conversation = this.#selectNew();
    conversation.modelRef.set(modelRef);
    return conversation;
  }

  runningIn(threadId: string): string | null {
    for (const [runId, thread] of this.runningRuns()) if (thread === threadId) return runId;
    return null;
  }

  holdsRunning(runId: string): boolean {
    return this.runningRuns().has(runId);
  }

  isBusy(conversation: ConversationState): boolean {
    return conversation.sending() || this.runningIn(conversation.id) !== null;
  }

  noteRun(run: AgentRun): void {
    const running = new Map(this.runningRuns());
    running.delete(run.id);
    if (run.status === 'running') running.set(run.id, run.threadId);
    this.#runningRuns.set(running);
    this.peek(run.threadId)?.noteRun(run);
  }

  forget(id: string, defaultModelRef = ''): void {
    if (this.selected() === id) this.#selectNew().modelRef.set(defaultModelRef);
    this.conversations.delete(id);
  }
}
