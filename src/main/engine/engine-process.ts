import { setTimeout as pause } from 'node:timers/promises';
import type { AppWindow, Child, ChildEnd } from '@corvelane/desktop';
import {
  ENGINE_EXITED,
  ENGINE_NOT_STARTED,
  isEngineFailedNotice,
  type EngineNotice,
} from '@corvelane/protocol/ipc/engine-notices';
import { textField } from '@corvelane/protocol/util/objects';
import { ENGINE_PORT_CHANNEL } from '@corvelane/shared/channels';
import type { InitMessage, MainToWorkerMessage } from '@corvelane/shared/engine-messages';
import { Mutex } from '@corvelane/protocol/util/mutex';
import { tellPage } from '../ipc/handle-ipc.ts';
import { startEngine } from './start-engine.ts';

/** The engine's slowest step at its end has 20 seconds; whoever takes longer than this has lost its way. */
const STOP_MS = 25_000;

export interface EngineOptions {
  script: string;
  /** The first process, which loads its code while the shell still loads its own. */
  first?: Promise<Child>;
  /** Gathers what the engine starts with, before its process exists. */
  initMessage(workspace: string): Promise<InitMessage>;
  /** Follows the first message. */
  onStarted(): Promise<void>;
  /** Answers whether anybody had a use for what the engine said. */
  onMessage(message: unknown): boolean;
  onUnavailable(notice: EngineNotice): void;
}

interface Running {
  readonly workspace: string;
  readonly child: Child;
  /** The shell itself ends it. */
  stopping: boolean;
}

/** The one engine process of the shell, which serves one workspace. */
export class EngineProcess {
  readonly #options: EngineOptions;
  /** Starts, stops and windows that want a port take their turns, so each finds the engine whole or gone. */
  readonly #turns = new Mutex();
  #first: Child | null = null;
  #running: Running | null = null;
  #lastFailure: EngineNotice | null = null;

  constructor(options: EngineOptions) {
    this.#options = options;
    void this.#turns.run(async () => {
      this.#first = (await options.first) ?? null;
      void this.#first?.ended.then(() => (this.#first = null));
    });
  }

  /** Leaves an engine alone that serves this folder already, and ends one that serves another. */
  start(workspace: string): Promise<void> {
    return this.#turns.run(async () => {
      if (this.#running?.workspace === workspace) return;
      await this.#stop();
      this.#lastFailure = null;
      const init = await this.#options.initMessage(workspace);
      const running: Running = {
        workspace,
        child: this.#first ?? startEngine(this.#options.script),
        stopping: false,
      };
      this.#first = null;
      this.#running = running;
      this.#follow(running);
      this.post(init);
      await this.#options.onStarted();
    });
  }

  /** Lets the engine save what it holds. Its folder and databases are free afterwards. */
  stop(): Promise<void> {
    return this.#turns.run(async () => {
      this.#first?.kill();
      await this.#stop();
    });
  }

  /** From now on its end is no news: what ends the whole application may reach the engine first. */
  expectEnd(): void {
    if (this.#running) this.#running.stopping = true;
  }

  /** Ends the engine at once, with nothing to save any more. */
  kill(): void {
    const running = this.#running;
    if (!running) return;
    running.stopping = true;
    this.#running = null;
    running.child.kill();
  }

  post(message: MainToWorkerMessage): void {
    this.#running?.child.post(message);
  }

  /** For messages that replace the one before: each is made when its turn has come, so the last is the latest. */
  postLatest(make: () => Promise<MainToWorkerMessage>): Promise<void> {
    return this.#turns.run(async () => {
      if (this.#running) this.post(await make());
    });
  }

  /** Gives the window a port of its own to the engine, or the reason why there is none. */
  connect(window: AppWindow): Promise<void> {
    return this.#turns.run(() => {
      if (this.#running) this.#running.child.connect(window, { type: 'attach' }, ENGINE_PORT_CHANNEL);
      else tellPage(window.wire, 'engine.unavailable', this.#lastFailure ?? { code: ENGINE_NOT_STARTED });
    });
  }

  async #stop(): Promise<void> {
    const running = this.#running;
    if (!running) return;
    running.stopping = true;
    this.post({ type: 'shutdown' });
    const late = pause(STOP_MS, 'late', { ref: false });
    if ((await Promise.race([running.child.ended, late])) === 'late') {
      console.error('engine worker did not stop in time and was ended');
      running.child.kill();
      await running.child.ended;
    }
    if (this.#running === running) this.#running = null;
  }

  #follow(running: Running): void {
    const { child } = running;
    child.onLine((stream, line) => (stream === 'out' ? console.info : console.error)(`[engine] ${line}`));
    child.onMessage((message) => {
      if (this.#running === running) this.#read(message);
    });
    void child.ended.then((end) => this.#ended(running, end));
  }

  #read(message: unknown): void {
    if (isEngineFailedNotice(message)) {
      this.#fail(message);
      this.kill();
    } else if (!this.#options.onMessage(message)) {
      console.warn(`unhandled engine worker message ${textField(message, 'type') ?? 'without a type'}`);
    }
  }

  #ended(running: Running, { code, signal }: ChildEnd): void {
    if (running.stopping) {
      console.info(`engine worker stopped with code ${code ?? signal}`);
      return;
    }
    this.#running = null;
    console.error(`engine worker exited with code ${code ?? signal}`);
    this.#fail({ code: ENGINE_EXITED, ...(code !== null && { exitCode: code }) });
  }

  #fail(notice: EngineNotice): void {
    this.#lastFailure = notice;
    this.#options.onUnavailable(notice);
  }
}
