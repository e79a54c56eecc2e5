import { CvlError, errorMessage } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { PluginStoppedCode } from '@corvelane/protocol/model/plugins/plugins';
import {
  guestBridge,
  IDLE_SUSPEND_MS,
  WORKER_LIMITS,
  type PluginBridgeState,
  type PluginHost,
  type RunningPlugin,
  VmGuestError,
} from '@corvelane/plugin-host/engine';
import type { PluginNeighbours } from '@corvelane/plugin-host/bridge/neighbours';
import type { PluginGrants } from '../trust/plugin-grants.ts';

interface RuntimeDeps {
  readonly host: PluginHost;
  readonly grants: PluginGrants;
  readonly bridge: PluginBridgeState;
  readonly neighbours: PluginNeighbours;
  /** The plugin's script; fails unless the package is the approved one. */
  readonly readMain: (pluginId: string) => Promise<string>;
  /** Notes why a plugin does not run. */
  readonly refused: (pluginId: string, reason: PluginStoppedCode) => void;
}

/** Why the plugin was to stop before it had started. */
interface Eviction {
  reason: PluginStoppedCode | null;
}

const SWEEP_EVERY_MS = 60_000;

/** Starts a plugin when somebody needs it, at most once, and asks each time whether it still may run. */
export class PluginRuntime {
  readonly #deps: RuntimeDeps;
  readonly #boots = new Map<string, { instance: Promise<RunningPlugin>; eviction: Eviction }>();
  /** Which package each running instance came from. */
  readonly #running = new WeakMap<RunningPlugin, string>();
  readonly #sweep: NodeJS.Timeout;

  constructor(deps: RuntimeDeps) {
    this.#deps = deps;
    this.#sweep = setInterval(() => deps.host.suspendIdle(IDLE_SUSPEND_MS), SWEEP_EVERY_MS).unref();
  }

  async instance(pluginId: string): Promise<RunningPlugin> {
    const fingerprint = this.#granted(pluginId);
    const running = this.#deps.host.get(pluginId);
    if (running && this.#running.get(running) === fingerprint) return running;
    const pending = this.#boots.get(pluginId);
    if (pending) return pending.instance;
    // An older package's.
    if (running) this.#stop(pluginId);

    const eviction: Eviction = { reason: null };
    const instance = this.#boot(pluginId, fingerprint, eviction).finally(() => this.#boots.delete(pluginId));
    this.#boots.set(pluginId, { instance, eviction });
    return instance;
  }

  evict(pluginId: string, reason: PluginStoppedCode): void {
    const boot = this.#boots.get(pluginId);
    if (boot) boot.eviction.reason = reason;
    this.#stop(pluginId);
  }

  /** Starts the plugin anew once it has nothing to do, so that no call is cut off. */
  async renew(pluginId: string): Promise<void> {
    const { bridge } = this.#deps;
    await this.#boots.get(pluginId)?.instance;
    const session = bridge.session(pluginId);
    const isThatStart = (): boolean => bridge.session(pluginId) === session;
    while (isThatStart()) {
      // oxlint-disable-next-line no-await-in-loop -- each turn comes after the calls that waited
      await session.calls.run(() => {
        if (session.waiting === 0 && isThatStart()) this.#stop(pluginId);
      });
    }
    await this.instance(pluginId);
  }

  /** Forgets what the plugin did wrong. */
  giveNewStart(pluginId: string): void {
    this.#deps.host.clearStrikes(pluginId);
    this.#deps.bridge.forget(pluginId);
  }

  end(): void {
    clearInterval(this.#sweep);
    this.#deps.host.disposeAll();
    this.#deps.bridge.clear();
  }

  #stop(pluginId: string): void {
    this.#deps.host.get(pluginId)?.suspend();
    this.#deps.bridge.forget(pluginId);
  }

  /** The approved fingerprint; fails when the plugin may not run. */
  #granted(pluginId: string): string {
    const { grants } = this.#deps;
    const reason = grants.disableReason(pluginId);
    if (reason !== 'none') {
      const code = reason === 'person' ? 'disabled' : 'disabled-session-errors';
      throw this.#refusal(pluginId, `The plugin “${pluginId}” is disabled.`, code);
    }
    const entry = grants.entry(pluginId);
    if (entry) return entry.grant.fingerprint;
    throw this.#refusal(pluginId, `plugin "${pluginId}" has no grant on this computer`, 'not-enabled-here');
  }

  async #boot(pluginId: string, fingerprint: string, eviction: Eviction): Promise<RunningPlugin> {
    const { host, bridge, neighbours, readMain } = this.#deps;
    const script = await readMain(pluginId).catch((cause: unknown) => {
      console.warn(`[plugin:${pluginId}] its script could not be read: ${errorMessage(cause)}`);
      throw refusal(`The plugin “${pluginId}” is stopped because its files changed since it was approved.`);
    });
    const { preludeSource, hostFunctions, verifyBoot } = guestBridge(pluginId, neighbours, bridge);
    // The person may change their mind at any moment until the plugin runs.
    const assertStillGranted = (): void => {
      const was = `The plugin “${pluginId}” was stopped while it was starting, because`;
      if (eviction.reason) throw this.#refusal(pluginId, `${was} it changed or lost its approval.`, eviction.reason);
      if (this.#granted(pluginId) === fingerprint) return;
      throw this.#refusal(pluginId, `${was} its approved files changed.`, 'stopped-files-changed');
    };
    const verify = async (): Promise<void> => {
      assertStillGranted();
      await verifyBoot().catch((error: unknown) => {
        throw refusal(errorMessage(error));
      });
      assertStillGranted();
    };
    const source = `${preludeSource}\n${script}`;
    const instance = await host.boot(pluginId, source, WORKER_LIMITS, hostFunctions, verify).catch((error: unknown) => {
      throw error instanceof VmGuestError ? brokenScript(pluginId, error, preludeSource) : error;
    });
    try {
      assertStillGranted();
    } catch (error) {
      instance.suspend();
      throw error;
    }
    this.#running.set(instance, fingerprint);
    return instance;
  }

  #refusal(pluginId: string, sentence: string, reason: PluginStoppedCode): CvlError {
    this.#deps.refused(pluginId, reason);
    return refusal(sentence);
  }
}

/** Says which plugin it was, and where in the file that its author knows. */
function brokenScript(pluginId: string, { message, guestStack = '' }: VmGuestError, prelude: string): VmGuestError {
  const line = Number(/main\.js:(\d+)/.exec(guestStack)?.[1]) - prelude.split('\n').length;
  const place = line > 0 ? ` (main.js, line ${line})` : '';
  return new VmGuestError(`The plugin “${pluginId}” could not start: ${message}${place}`, guestStack);
}

const refusal = (sentence: string): CvlError => new CvlError(sentence, 'permission-denied');
