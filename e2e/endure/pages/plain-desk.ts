/*
 * Plays the engine and its window in one process, joined by message channels. A Running holds one
 * life of the engine with its ports; killing cuts those ports, and starting puts a new Running in
 * its place. The Window runs the real client engine over a bridge that is played here, and asks
 * for a port through #attach whenever it connects. Kept texts belong to the desk, so they outlast
 * a window that is reloaded. `hasEngine` and `trouble` decide what a call may do: nothing starts
 * while the folder is away.
 */
import { mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Engine as Workspace } from '@corvelane/core/engine/engine';
import { attachEngineRpc } from '@corvelane/core/handlers/window-port';
import { afterDeath, Mortal } from '@corvelane/core/replica/test/lives';
import { watchWorkspace } from '@corvelane/core/watcher/watch-workspace';
import type { RpcPort } from '@corvelane/protocol';
import { rpcClientOf } from '@corvelane/protocol/ipc/client';
import { engineContract } from '@corvelane/protocol/ipc/contract/engine';
import type { Bridge } from '@corvelane/shared/bridge';
import type { KeptText } from '@corvelane/shared/bridge/kept-texts';
import { vi } from 'vitest';
import { activityRegistry } from '../../../src/renderer/app/engine/activity-registry.ts';
import { createEngine, type Engine } from '../../../src/renderer/app/engine/engine.ts';
import type { LiveDocument } from '../../../src/renderer/app/engine/live-document.ts';
import { noServices } from '../../../src/renderer/app/engine/test/window.ts';
import { pageTrouble } from '../../../src/renderer/parts/editor/host/page-trouble.ts';
import { type Desk, type Pane, textsInTrash, type Trouble } from './desk.ts';

/** An engine that has nothing to write is killed all the same. */
const LONGEST_DYING_MS = 1000;
const PATIENCE = { timeout: 120_000 };

interface Running {
  readonly life: Mortal;
  readonly workspace: Workspace;
  readonly stop: () => Promise<void>;
  readonly ports: Set<{ port: MessagePort; detach: () => void }>;
}

/** The engine and the window without a browser, a shell and processes: many of them can live at the same time. */
export class PlainDesk implements Desk {
  readonly workspace: string;
  readonly #folder: string;
  /**
   * Handed to each new Window, so what one window has kept is there for the next.
   */
  readonly #texts = new Map<string, KeptText>();
  #running: Running;
  #window: Window;
  /**
   * A place in the window's `panes`, where closed panes count too, unlike the places that focus
   * and type are given.
   */
  #active = 0;
  #dying = Promise.resolve();
  hasEngine = true;
  trouble: Trouble | null = null;

  private constructor(folder: string, running: Running) {
    this.#folder = folder;
    this.workspace = join(folder, 'Acme');
    this.#running = running;
    this.#window = this.#openWindow();
  }

  static async open(): Promise<PlainDesk> {
    const folder = mkdtempSync(join(tmpdir(), 'corvelane-plain-'));
    const desk = new PlainDesk(folder, await start(join(folder, 'Acme')));
    await desk.#window.connect();
    return desk;
  }

  async close(): Promise<void> {
    // The folder has to be back under its own name before the engine stops.
    this.mend();
    // Closed before its ports are cut: a closed window is given no new port when it asks for one.
    this.#window.close();
    this.#cutOff();
    await this.#running.stop().catch(() => undefined);
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }

  /** The disk is that of the test itself, which must stay as it is. */
  suffer(trouble: Trouble): void {
    // 'full' and 'read-only' change nothing here, and `trouble` stays null.
    if (this.trouble || trouble !== 'away') return;
    this.trouble = trouble;
    renameSync(this.workspace, `${this.workspace} away`);
  }
  mend(): void {
    if (this.trouble) renameSync(`${this.workspace} away`, this.workspace);
    this.trouble = null;
  }

  killEngine(afterSteps = 0): void {
    if (!this.hasEngine) return;
    // Down at once, though the engine may live on for about a second: from here #attach hands out
    // only ports that are closed at the other end, and a second kill does nothing.
    this.hasEngine = false;
    this.#dying = this.#die(afterSteps);
  }
  /** Whatever it is about to write, in the middle of it. */
  async #die(afterSteps: number): Promise<void> {
    const { life, stop } = this.#running;
    life.kill(afterSteps);
    // Looks every 5 ms, at most 200 times, whether the steps were reached. The kill without a
    // number then ends an engine that had too little to write.
    for (let waited = 0; !life.isDead && waited < LONGEST_DYING_MS; waited += 5) await pause(5);
    life.kill();
    this.#cutOff();
    this.#window.tellUnavailable();
    afterDeath(() => void stop().catch(() => undefined));
  }
  async startEngine(): Promise<void> {
    if (this.hasEngine || this.trouble) return;
    // #die ends with #cutOff, which reads #running at that moment. A new engine put there earlier
    // would lose its ports in place of the old one.
    await this.#dying;
    this.#running = await start(this.workspace);
    // Only now, since #attach takes its ports from #running as soon as this is true. If the start
    // fails, it stays false and can be tried again.
    this.hasEngine = true;
    // Not awaited, so that typing can go on meanwhile; engineIsBack is what waits.
    void this.#window.connect();
  }
  async engineIsBack(): Promise<void> {
    await this.startEngine();
    await vi.waitFor(() => {
      if (!this.#window.engine.ready()) throw new Error('The engine is not back');
    }, PATIENCE);
  }

  async reload(): Promise<void> {
    const paths = this.#window.paths();
    this.#window.close();
    this.#cutOff();
    this.#window = this.#openWindow();
    // Set before connecting, because the first good connection opens these pages. Without an
    // engine they wait for startEngine.
    this.#window.wanted = paths;
    if (this.hasEngine) await this.#window.connect();
  }

  async openPort(): Promise<RpcPort> {
    return rpcPort(this.#attach());
  }
  ask: Desk['ask'] = async (method, params) => {
    // Each question gets a channel of its own, which stays among the ports until the next #cutOff.
    const client = rpcClientOf(engineContract, await this.openPort()) as unknown as Record<
      string,
      (given: unknown) => Promise<never>
    >;
    return client[method]!(params);
  };

  async showBoth(pages: readonly { path: string; text: string }[]): Promise<void> {
    for (const [at, { path, text }] of pages.entries()) {
      this.#window.show(at, path);
      await vi.waitFor(() => {
        if (!textOf(this.#window.panes[at])?.includes(text)) throw new Error(`${path} does not open`);
      }, PATIENCE);
    }
  }
  async show(path: string): Promise<void> {
    this.#window.show(this.#active, path);
  }
  async focus(at: number): Promise<boolean> {
    // `at` counts only panes with a page. With panes [null, b], focus(0) finds b and makes 1 the
    // active place.
    const pane = this.#shown()[at];
    if (pane) this.#active = this.#window.panes.indexOf(pane);
    return pane !== undefined;
  }
  async type(at: number, word: string): Promise<string | null> {
    await this.focus(at);
    const content = this.#shown()[at]?.content();
    if (!content) return null;
    const before = content.text.toString();
    // The letter decides the place: 'a' is 97, odd, and goes to the start; 'b' is 98 and goes to
    // the end.
    content.text.insert(word.charCodeAt(0) % 2 ? 0 : before.length, word);
    return before;
  }
  async panes(): Promise<Pane[]> {
    const { engine } = this.#window;
    return this.#shown().map((pane) => ({
      name: basename(pane.path, '.md'),
      text: textOf(pane) ?? '',
      bar: pageTrouble(pane, engine.engineExited(), engine.isNowhere(pane))?.sentence ?? null,
    }));
  }
  async saysOfAll(): Promise<boolean> {
    const { engine } = this.#window;
    return engine.engineExited() || !engine.ready() || engine.missingFolder() !== null;
  }

  kept = (): string => Array.from(this.#texts.values(), ({ text }) => text).join('\n');
  keptPaths = (folder: string): string[] =>
    Array.from(this.#texts.values(), ({ name }) => name).filter((name) => name.startsWith(`${folder}/`));
  async keepMine(): Promise<void> {
    // `!==` binds tighter than `??`: the place is asked only where `conflict()` gives null or
    // undefined.
    for (const pane of this.#shown()) if (pane.conflict() ?? pane.place() !== 'here') await pane.keepMine();
  }
  trash = (): string => textsInTrash(this.workspace);

  #shown = (): LiveDocument[] => this.#window.panes.filter((pane) => pane !== null);

  #attach(): MessagePort {
    const { port1, port2 } = new MessageChannel();
    const { life, workspace, ports } = this.#running;
    // Without an engine the caller still gets a port, but nobody hears what is sent into it.
    if (!this.hasEngine) {
      port1.close();
      return port2;
    }
    const side: RpcPort = {
      // A dead engine neither sends nor hears, even before its ports are cut.
      postMessage: (message) => life.isDead || port1.postMessage(message),
      on: (_, hear) => {
        port1.addEventListener('message', ({ data }) => life.isDead || life.live(() => hear(data)));
        // Listeners added with addEventListener get nothing until the port is started.
        port1.start();
      },
    };
    ports.add({ port: port1, detach: life.live(() => attachEngineRpc(workspace, side, noServices)) });
    return port2;
  }

  #cutOff(): void {
    const { ports, life } = this.#running;
    for (const { port, detach } of ports) {
      // A living engine lets go of the port at once; for a dead one that is left to afterDeath.
      if (life.isDead) afterDeath(detach);
      else life.live(detach);
      // Sent on the port itself, not through `side`, which is silent once the engine is dead, and
      // before the close, after which nothing can be sent.
      port.postMessage(null);
      port.close();
    }
    // A reload and a later close may cut off the same engine; no port is detached twice.
    ports.clear();
  }

  /**
   * #attach is called afresh for each request, so the same window reaches whichever engine is
   * running then.
   */
  #openWindow = (): Window => new Window(this.#texts, () => this.#attach());
}

/** What the window's code does, with panes that are played here. */
class Window {
  readonly engine: Engine;
  readonly panes: (LiveDocument | null)[] = [null, null];
  readonly #page = new EventTarget();
  /** What the panes will show. Until the window has had a connection, it says only that the engine is away. */
  wanted: (string | null)[] = [];
  /**
   * True from the first connection that leaves the engine ready. Later connections open no pages
   * again.
   */
  #isBegun = false;
  #isClosed = false;
  tellUnavailable: () => void = () => undefined;

  constructor(texts: Map<string, KeptText>, attach: () => MessagePort) {
    const requestEnginePort = (): void => {
      // A closed window is answered with no event at all.
      if (this.#isClosed) return;
      const data = { type: 'corvelane:engine-port' };
      this.#page.dispatchEvent(Object.assign(new Event('message'), { data, ports: [attach()], source: this.#page }));
    };
    const bridge = {
      keptTexts: {
        list: async () => [...texts.values()],
        keep: async (text: KeptText) => {
          // The clone keeps later changes to the given object out of the store. A closed window
          // changes nothing, as its successor uses the same map.
          if (!this.#isClosed) texts.set(text.id, structuredClone(text));
          return true;
        },
        drop: async (_: string, id: string) => {
          if (!this.#isClosed) texts.delete(id);
        },
      },
      requestEnginePort,
      onEngineUnavailable: (hear: (notice: { code: 'engine-exited' }) => void) => {
        this.tellUnavailable = () => hear({ code: 'engine-exited' });
        return () => {};
      },
      onConnectorConnectionChanged: () => () => {},
      connectorConnectionState: async () => ({}),
    } as unknown as Bridge;
    const toast = { show: (kind: string, message: string) => ({ kind, message }), error() {}, success() {}, info() {} };
    this.engine = createEngine({
      bridge,
      activity: activityRegistry(),
      page: this.#page,
      firstPage: Promise.resolve(),
      toast: toast as never,
    });
    this.engine.addPathLifecycleListener({
      removed: (path) => this.panes.forEach((pane, at) => pane?.path === path && this.#leave(at)),
    });
  }

  async connect(): Promise<void> {
    // An engine that is killed meanwhile is started again.
    await this.engine.connect().catch(() => undefined);
    // After a failed connection `wanted` stays as it is, for the next attempt.
    if (this.#isBegun || !this.engine.ready()) return;
    // Has to come before the loop: until it is true, `show` only notes the path in `wanted`.
    this.#isBegun = true;
    for (const [at, path] of this.wanted.entries()) if (path) this.show(at, path);
  }

  /**
   * Before the first connection the panes are still empty, so a second reload without an engine
   * passes on the wanted pages instead of losing them.
   */
  paths = (): (string | null)[] => (this.#isBegun ? this.panes.map((pane) => pane?.path ?? null) : this.wanted);

  show(at: number, path: string): void {
    if (!this.#isBegun) return void (this.wanted[at] = path);
    const before = this.panes[at];
    if (before?.path === path) return;
    this.panes[at] = this.engine.openDocument(path);
    if (before) void this.engine.releaseDocument(before);
  }
  #leave(at: number): void {
    const pane = this.panes[at];
    this.panes[at] = null;
    if (pane) void this.engine.releaseDocument(pane);
  }

  close(): void {
    // Listeners run during this call, so a text they keep straight away is still stored; after the
    // next line it would not be.
    this.#page.dispatchEvent(new Event('pagehide'));
    this.#isClosed = true;
  }
}

/**
 * Undefined both for a closed pane and for a page without content yet, while an empty page gives
 * ''.
 */
const textOf = (pane: LiveDocument | null | undefined): string | undefined => pane?.content()?.text.toString();

async function start(root: string): Promise<Running> {
  const life = new Mortal();
  // Opened within the life that `kill` ends; #attach runs what comes in later within the same one.
  return life.live(async () => {
    const workspace = await Workspace.open(root, { userActor: { kind: 'user', id: 'ada', displayName: 'Ada' } });
    await workspace.resumeInterruptedMoves();
    const watch = await watchWorkspace(workspace);
    const stop = async (): Promise<void> => {
      // The watch uses the workspace, so it ends first.
      await watch.stop();
      await workspace.shutdown();
    };
    return { life, workspace, stop, ports: new Set() };
  });
}

/**
 * The asking side of a channel. It is bound to no life, unlike `side` in #attach.
 */
function rpcPort(port: MessagePort): RpcPort {
  return {
    postMessage: (message) => port.postMessage(message),
    on: (_, hear) => {
      port.addEventListener('message', ({ data }) => hear(data));
      port.start();
    },
  };
}
