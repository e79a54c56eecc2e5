/*
 * Builds everything that the plugins of one workspace share and ties it together. Grants, the
 * broker and the two package stores come first; watches and neighbours are made from them, and the
 * runtime is made last from those. Some parts need each other, which closures solve by looking a
 * part up only when they are called. `closePlugins` takes the running parts down again and waits
 * for the decision log.
 */
import { pluginFetch } from '@corvelane/storage';
import type { Actor, PluginNotice } from '@corvelane/protocol';
import { errorMessage } from '@corvelane/protocol/model/plugins/plugin-errors';
import {
  announcingInvocation,
  deliverPluginWatch,
  newInvocationId,
  PluginBridgeState,
  threadedPluginHost,
  type Invocation,
} from '@corvelane/plugin-host/engine';
import type { PluginAi, PluginNeighbours } from '@corvelane/plugin-host/bridge/neighbours';
import type { Engine } from '../engine/engine.ts';
import { FingerprintCache } from './packages/fingerprint.ts';
import { packageFile } from './packages/package-file.ts';
import { PluginStore, TrustedPluginStore } from './packages/plugin-store.ts';
import { noteRefusal, readEntryPoint } from './running/entry-points.ts';
import { PluginRuntime } from './running/plugin-runtime.ts';
import { workspaceAccess } from './running/workspace-access.ts';
import { pluginBudget } from './spending/budget.ts';
import { spendLedger, type SpendLedger } from './spending/spend-ledger.ts';
import { Broker } from './trust/broker.ts';
import { DecisionLog } from './trust/decision-log.ts';
import { PluginGrants } from './trust/plugin-grants.ts';
import { PluginWatches } from './watches/plugin-watches.ts';

/** What plugins need of the rest of the application. */
export interface PluginSurroundings {
  readonly engine: Engine;
  /** The person, on whose behalf plugins act. */
  readonly driver: Actor;
  /** Where decisions are kept; an empty text keeps them nowhere. */
  readonly decisionFolder: string;
  /**
   * Undefined when there is no such setting to give.
   */
  readonly secretSetting: (pluginId: string, name: string) => string | undefined;
  readonly ai: Pick<PluginAi, 'model' | 'prompt'>;
  /** Ends the servers that a plugin ships and somebody uses. */
  readonly closeConnectors: (pluginId: string) => void;
  readonly tellShell: (notice: PluginNotice) => void;
}

/** The plugins of an open workspace. What can be asked of them stands in the files beside this one. */
export interface Plugins extends PluginSurroundings {
  readonly grants: PluginGrants;
  readonly decisions: DecisionLog;
  readonly broker: Broker;
  readonly fingerprints: FingerprintCache;
  /** For the eye. */
  readonly listed: PluginStore;
  /** For whatever takes effect. */
  readonly trusted: TrustedPluginStore;
  readonly bridge: PluginBridgeState;
  readonly neighbours: PluginNeighbours;
  readonly runtime: PluginRuntime;
  readonly watches: PluginWatches;
  readonly spending: SpendLedger;
  /** Runs something of a plugin, and tells every window of it. */
  readonly announcing: <T>(invocation: Invocation, work: () => Promise<T>) => Promise<T>;
}

export function openPlugins(around: PluginSurroundings): Plugins {
  const { engine, driver, tellShell } = around;
  const grants = new PluginGrants(engine.meta.workspaceId);
  const decisions = new DecisionLog(around.decisionFolder);
  // The broker gets functions instead of values, so each decision sees the grants as they are at
  // that moment, including one that was just withdrawn.
  const broker = new Broker({
    grant: (id) => grants.grant(id),
    optional: (id) => grants.entry(id)?.approvedPermissions?.optional,
    driver,
    record: decisions.record,
  });
  // Only the store for listing gets this cache. The trusted store computes fingerprints from the
  // files each time, because what it returns decides whether something may run.
  const fingerprints = new FingerprintCache();
  const listed = new PluginStore(engine.pluginPackages, fingerprints);
  const trusted = new TrustedPluginStore(engine.pluginPackages);
  const spending = spendLedger(engine.root);
  const bridge = new PluginBridgeState();

  const emit = (event: Parameters<typeof engine.events.emit>[0]): void => engine.events.emit(event);
  // Reads the manifest alone, without a fingerprint, so a result from here says nothing about
  // approval.
  const manifest = (id: string) => trusted.manifest(id);
  const announcing: Plugins['announcing'] = (invocation, work) =>
    announcingInvocation({ manifest, emit }, invocation, work);
  // The sentence goes to the console only. The event carries just the id, and whoever wants the
  // status has to ask for it.
  const emitStatus = (pluginId: string, sentence: string): void => {
    console.warn(`[plugin:${pluginId}] ${sentence}`);
    emit({ type: 'plugin.changed', id: pluginId });
  };

  const watches = new PluginWatches({
    readScope: (id) => grants.grant(id)?.capabilities.read,
    exists: (path) => engine.files.exists(path),
    keep: (pluginId, records) => tellShell({ type: 'plugin.watch.sync', pluginId, records }),
    tellStatus: emitStatus,
    // Uses `runtime`, which is declared further down, so it must not be called before
    // `openPlugins` has got that far. Asking for the instance starts the plugin if it is not
    // running, and fails if it has no grant; like other errors that ends in a warning, and the
    // change is missed.
    async deliver(pluginId, watchId, pattern, event) {
      const invocation = { pluginId, invocationId: newInvocationId(), kind: 'watch', subject: pattern } as const;
      await announcing(invocation, async () =>
        deliverPluginWatch(bridge, await runtime.instance(pluginId), watchId, event, invocation.invocationId),
      ).catch((error: unknown) => console.warn(`[plugin:${pluginId}] missed a change: ${errorMessage(error)}`));
    },
  });

  // What running plugins reach of the application. It needs the watches, and the runtime needs it,
  // so it stands between them.
  const neighbours: PluginNeighbours = {
    workspace: workspaceAccess(engine, driver.displayName ?? driver.id),
    broker,
    capabilities: (id) => grants.grant(id)?.capabilities,
    manifest,
    secretSetting: around.secretSetting,
    data: engine.pluginData,
    packageFile: (id, path) => packageFile(engine.pluginPackages, id, path),
    fetch: pluginFetch,
    watches,
    ai: { ...around.ai, ...pluginBudget(engine.root, spending) },
    emit,
    emitStatus,
  };

  const host = threadedPluginHost({
    log: ({ pluginId, level, text }) => console[level](`[plugin:${pluginId}] ${text}`),
    onDisable(pluginId) {
      // The grants are stopped before the event goes out, so a listener that asks for the status
      // at once finds the plugin disabled.
      grants.stopForSession(pluginId);
      emitStatus(pluginId, 'Disabled for this session after repeated errors');
    },
  });
  const runtime = new PluginRuntime({
    host,
    grants,
    bridge,
    neighbours,
    // Called for each start, so the package is compared with the approved fingerprint again
    // whenever a plugin boots.
    readMain: (id) => readEntryPoint({ broker, grants, trusted, engine }, id, 'main'),
    refused: (id, reason) => noteRefusal({ broker }, id, 'main', reason),
  });
  return {
    ...around,
    grants,
    decisions,
    broker,
    fingerprints,
    listed,
    trusted,
    bridge,
    neighbours,
    runtime,
    watches,
    spending,
    announcing,
  };
}

/**
 * The runtime and the watches end first, since they may still lead to decisions. The log closes
 * last and is the only part that is waited for.
 */
export async function closePlugins({ runtime, watches, decisions }: Plugins): Promise<void> {
  runtime.end();
  watches.end();
  await decisions.close();
}
