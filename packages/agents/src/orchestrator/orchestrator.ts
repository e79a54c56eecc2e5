import {
  AGENT_INACTIVE,
  RpcError,
  type AgentRun,
  type EngineClient,
  type Persona,
  type RunErrorKind,
} from '@corvelane/protocol';
import { Emitter, Mutex, reasonOf } from '@corvelane/storage';
import type { DispatchHandOff } from '../actions/hand-off.ts';
import { personaIsActive } from '../personas/assistant.ts';
import { loadPersonas } from '../personas/load.ts';
import type { TurnRequest, TurnResult } from '../runtime/turn/turn-params.ts';
import type { ThreadStore } from '../threads/store.ts';
import { nextTurn, type Continuation } from './continue-thread.ts';
import { ConversationDeleted } from './conversation-deleted.ts';
import { emitRunEnded, forwardRunEvent } from './forward-run-event.ts';
import { LiveRuns } from './live-runs.ts';
import type { OrchestratorServices, ProjectConversations } from './services.ts';
import { turnServices } from './turn-services.ts';

export interface TurnToStart extends TurnRequest {
  /** Leaves only the reading tools of the agent's connectors. */
  readonly connectorMode?: 'read';
  readonly onStarted?: (run: AgentRun) => void;
  readonly onEnded?: (run: AgentRun) => void;
}

export interface StartedTurn {
  readonly runId: string;
  readonly finished: Promise<TurnResult>;
}

/** The one place where turns of this device start, and where it is known which of them are going. */
export class Orchestrator {
  readonly client: EngineClient;
  readonly store: ThreadStore;
  readonly dispatch: DispatchHandOff;
  /** Held for a whole sweep: two at once would deliver the same report twice. */
  readonly reportSweeps = new Mutex();
  readonly #services: OrchestratorServices;
  readonly #live = new LiveRuns();
  readonly #ended = new Emitter<AgentRun>();
  readonly #deferred = new Emitter<{ run: AgentRun; reason: RunErrorKind }>();
  #projects: ProjectConversations | null = null;

  constructor(services: OrchestratorServices) {
    this.#services = services;
    this.client = services.client;
    this.store = services.store;
    this.dispatch = services.dispatch;
  }

  /** Projects are built on the orchestrator, so they come to it later. */
  attachProjects(projects: ProjectConversations): void {
    this.#projects = projects;
  }

  /** Takes the id of a run, or of a conversation whose next run has not begun. */
  cancel = (id: string, reason?: unknown): boolean => this.#live.cancel(id, reason);
  activeIds = (): string[] => this.#live.ids;
  isRunningOn = (externalAgentId: string): boolean => this.#live.runsOn(externalAgentId);
  isRunningAgent = (personaId: string): boolean => this.#live.some(({ agentId }) => agentId === personaId);
  isRunningThread = (threadId: string): boolean => this.#live.some((run) => run.threadId === threadId);
  whenRunEnded = (runId: string): Promise<void> => this.#live.whenNone((_, id) => id === runId);
  whenThreadFree = (threadId: string): Promise<void> => this.#live.whenNone((run) => run.threadId === threadId);

  // Each answers how to stop listening.
  onEnded = (listener: (run: AgentRun) => void): (() => void) => this.#ended.on(listener);
  /** For runs that wait a failure out; they have not ended. */
  onDeferred = (listener: (run: AgentRun, reason: RunErrorKind) => void): (() => void) =>
    this.#deferred.on(({ run, reason }) => listener(run, reason));
  /** Whenever a run stops going here, ended or deferred. */
  onLeft = (listener: () => void): (() => void) => this.#live.onLeft(listener);

  /** Takes what other devices said in a conversation. */
  bringUpToDate = async (threadId: string): Promise<void> => this.#services.bringUpToDate?.(threadId);

  async personas(): Promise<readonly Persona[]> {
    const { settings } = await this.client['settings.get']({});
    return loadPersonas(this.client, settings.agents.assistant);
  }

  async continueThread(threadId: string, options: Continuation = {}): Promise<StartedTurn> {
    return this.start(await nextTurn(this.#services, threadId, options, () => this.personas()));
  }

  /** Answers as soon as the run has started, so that the caller can note its id before it can end. */
  async start(turn: TurnToStart): Promise<StartedTurn> {
    const { persona, threadId } = turn;
    if (!personaIsActive(persona)) throw new RpcError(`agent is inactive: ${persona.name}`, AGENT_INACTIVE);
    const abort = new AbortController();
    return this.#live.begin(threadId, abort, () => this.#begin(turn, abort));
  }

  async #begin(
    { connectorMode, onStarted, onEnded, ...request }: TurnToStart,
    abort: AbortController,
  ): Promise<StartedTurn> {
    const { persona } = request;
    if (request.threadId !== undefined) await this.bringUpToDate(request.threadId);
    const { settings } = await this.client['settings.get']({});
    const personas = request.personas ?? (await loadPersonas(this.client, settings.agents.assistant));
    const project = request.project ?? (await this.#projectOf(request, personas));
    const services = await turnServices(this.#services, request, settings, connectorMode);
    // Its end would be written, and the conversation be there again.
    if (abort.signal.reason instanceof ConversationDeleted) throw abort.signal.reason;

    const started = Promise.withResolvers<string>();
    let last: AgentRun | undefined;
    const finished = this.#services.runAgent({
      ...request,
      ...services,
      ...(project && { project }),
      personas,
      signal: abort.signal,
      onEvent: (event) =>
        forwardRunEvent(this.#services.events, persona.id, event, {
          onStarted: (run) => {
            last = run;
            this.#live.enter(run, abort, persona.id);
            onStarted?.(run);
            started.resolve(run.id);
          },
          onDone: (run) => this.#end(run, onEnded),
          onDeferred: (run, reason) => {
            this.#live.leave(run.id);
            this.#deferred.emit({ run, reason });
            this.#live.tellLeft();
          },
        }),
    });
    finished.then(
      // A turn that was refused at once never started, and its caller still gets its run.
      ({ run }) => started.resolve(run.id),
      (error: unknown) => {
        started.reject(error);
        if (last) void this.#endBroken(last, error, onEnded);
      },
    );
    return { runId: await started.promise, finished };
  }

  async #projectOf({ threadId, persona }: TurnToStart, personas: readonly Persona[]) {
    const meta = this.#projects && threadId !== undefined ? await this.store.readMeta(threadId) : null;
    return meta && this.#projects!.paramsForThread(meta, persona, personas);
  }

  #end(run: AgentRun, onEnded: TurnToStart['onEnded']): void {
    this.#live.leave(run.id);
    onEnded?.(run);
    this.#ended.emit(run);
    this.#live.tellLeft();
  }

  /** A turn that could not even store its end would otherwise count as running for ever. */
  async #endBroken(started: AgentRun, error: unknown, onEnded: TurnToStart['onEnded']): Promise<void> {
    if (!this.#live.some((_, runId) => runId === started.id)) return;
    console.error('a run could not be brought to its end', error);
    const run: AgentRun = {
      ...started,
      status: 'failed',
      endedAt: new Date().toISOString(),
      errorKind: 'unknown',
      errorMessage: reasonOf(error),
    };
    await this.store.writeRun(run).catch((failure: unknown) => console.error('nor could that be noted', failure));
    emitRunEnded(this.#services.events, run);
    this.#end(run, onEnded);
  }
}
