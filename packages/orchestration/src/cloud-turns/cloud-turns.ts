import type { TurnResult } from '@corvelane/agents';
import type { StartedTurn } from '@corvelane/agents/orchestrator/orchestrator';
import type { AgentRun } from '@corvelane/protocol';
import { pathId } from '@corvelane/protocol/model/cloud/cloud-requests';
import { ThreadRunReceipt } from '@corvelane/protocol/model/cloud/cloud-runs';
import type { Checkpoint } from '@corvelane/protocol/model/pages/checkpoints';
import { NO_ANSWER, pathText } from '@corvelane/storage/cloud/request';
import { inCloud } from '@corvelane/storage/cloud/scope';
import { inBackground } from '../background.ts';
import { begin, giveUp } from './beginning.ts';
import { type CheckpointDecision, decide, type DecisionAnswer } from './deciding.ts';
import { changeIsDecided, follow, readConversation } from './following.ts';
import { isStaged, stageTurn, type StagedTurn } from './stage-turn.ts';
import { askForRun, endRun, start, type TurnInCloud } from './starting.ts';
import type { CloudTurnsOptions, CloudTurnsState } from './state.ts';

/** Turns of conversations that run in the cloud, as this device follows and answers them. */
export class CloudTurns {
  readonly #state: CloudTurnsState;
  readonly #warmed = new Set<string>();
  readonly #stops: (() => void)[];

  constructor(options: CloudTurnsOptions) {
    this.#state = { ...options, beginning: new Map(), following: new Map(), unsettled: new Set() };
    const { threads } = options;
    this.#stops = [
      // A stream may have died without a sound.
      threads.runPulled.on(({ id, status }) => {
        if (status !== 'running') this.#state.following.get(id)?.over.abort();
      }),
      threads.upToDate.on(() => inBackground(this.settle(), 'what runs in the cloud came to could not be read')),
    ];
  }

  /** Writes what the person said into the conversation, and answers with what came of it. */
  send(turn: StagedTurn & TurnInCloud): Promise<TurnResult> {
    return inCloud(async () => {
      const { scope, threads, store, client: engine } = this.#state;
      scope.signedIn();
      const { finished } = await begin(this.#state, turn.threadId, async (given) => {
        await threads.pull(turn.threadId);
        given.throwIfAborted();
        if (!isStaged(await store.readMessages(turn.threadId), turn)) await stageTurn({ store, engine }, turn);
        return start(this.#state, turn, { given });
      });
      return finished;
    });
  }

  async continue(turn: TurnInCloud, continues: string): Promise<TurnResult> {
    const { finished } = await this.start(turn, continues);
    return inCloud(() => finished);
  }

  /** Answers as soon as the cloud has granted the run. */
  start(turn: TurnInCloud, continues?: string): Promise<StartedTurn> {
    return inCloud(() => begin(this.#state, turn.threadId, (given) => start(this.#state, turn, { given, continues })));
  }

  /** Has a conversation go on that runs in the cloud; null for any other. */
  async goOn(threadId: string): Promise<StartedTurn | null> {
    const meta = await this.#state.store.readMeta(threadId);
    if (meta?.runsOn !== 'cloud') return null;
    return this.start({ threadId, persona: await this.#state.persona(meta.agentId) });
  }

  /** Follows runs that go on in the cloud. */
  resume(runs: readonly AgentRun[], threadId: string): void {
    for (const { id, status, ranOn } of runs) {
      if (status !== 'running' || ranOn !== 'cloud' || this.#state.following.has(id)) continue;
      follow(this.#state, id, threadId).catch(async () => {
        await this.settle();
        if (!this.#state.unsettled.has(threadId)) return;
        this.#state.events.emit({ type: 'run.lost', runId: id, threadId });
      });
    }
  }

  /** Takes a run's id, or a conversation's whose run has none yet. False for what is neither followed nor begun here. */
  async stop(id: string): Promise<boolean> {
    const { beginning, following } = this.#state;
    const begun = beginning.get(id);
    const isFollowed = following.has(id);
    if (begun) giveUp(begun);
    if (isFollowed) await inCloud(() => endRun(this.#state, id));
    return begun !== undefined || isFollowed;
  }

  /** Null dismisses the question. Answers the id of the run that went on. */
  answer(threadId: string, questionId: string, answer: string | null, allowForChat?: boolean): Promise<string> {
    const question = `/api/threads/${pathId(threadId)}/questions/${pathText(questionId)}`;
    const [path, call] =
      answer === null
        ? [`${question}/dismiss`, { method: 'POST' } as const]
        : [
            `${question}/answer`,
            { method: 'POST', body: { version: 1, answer, ...(allowForChat && { allowForChat }) } } as const,
          ];
    return inCloud(async () => {
      const { scope } = this.#state;
      const runId = await askForRun(this.#state, threadId, () => scope.request(path, call, ThreadRunReceipt));
      await follow(this.#state, runId, threadId);
      return runId;
    });
  }

  /** Whether the cloud has to carry out what is decided about a run's changes. */
  async proposedInCloud({ threadId, runId }: Pick<Checkpoint, 'threadId' | 'runId'>): Promise<boolean> {
    if (threadId === undefined || runId === undefined) return false;
    return (await this.#state.store.readRunFile(threadId, runId))?.ranOn === 'cloud';
  }

  applyChange(threadId: string, changeId: string): Promise<void> {
    const path = `/api/threads/${pathId(threadId)}/checkpoints/${pathId(changeId)}/apply`;
    return inCloud(async () => {
      const { scope } = this.#state;
      const runId = await askForRun(this.#state, threadId, () =>
        scope.request(path, { method: 'POST' }, ThreadRunReceipt),
      );
      await follow(this.#state, runId, threadId, changeIsDecided(changeId));
    });
  }

  rejectChange(threadId: string, changeId: string): Promise<void> {
    const path = `/api/threads/${pathId(threadId)}/checkpoints/${pathId(changeId)}/reject`;
    return inCloud(async () => {
      await this.#state.scope.request(path, { method: 'POST' }, NO_ANSWER);
      await readConversation(this.#state, threadId);
    });
  }

  /** The person decided about a change that a run on some device proposed. */
  decide(change: Checkpoint, status: 'applied' | 'rejected', decision: CheckpointDecision): Promise<DecisionAnswer> {
    return inCloud(() =>
      decide(this.#state, change, status, decision, ({ id, threadId = '' }, decided) =>
        decided === 'applied' ? this.applyChange(threadId, id) : this.rejectChange(threadId, id),
      ),
    );
  }

  /** Has the cloud open the workspace, so that the first turn need not wait for that. */
  warm(threadId: string): void {
    const { scope } = this.#state;
    const current = scope.current();
    if (!current || this.#warmed.has(threadId)) return;
    this.#warmed.add(threadId);
    scope
      .request(`/api/workspaces/${current.workspaceId}/open`, { method: 'POST' }, NO_ANSWER)
      .catch(() => this.#warmed.delete(threadId));
  }

  /** Reads what came of runs whose end this device missed. */
  async settle(): Promise<void> {
    const { unsettled, store } = this.#state;
    for (const threadId of unsettled) {
      const isDeleted = !(await store.readMeta(threadId).catch(() => true));
      const there = isDeleted || (await readConversation(this.#state, threadId).catch(() => null));
      if (there) unsettled.delete(threadId);
    }
  }

  /** The runs themselves go on. */
  close(): void {
    for (const stop of this.#stops) stop();
    for (const { over } of this.#state.following.values()) over.abort();
  }
}
