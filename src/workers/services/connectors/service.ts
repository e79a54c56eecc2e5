/*
 * Starts the pool of connector sessions and puts together what agent runs and window requests need
 * from it. The pool and the runs share one view of the secrets that the shell told last, and a
 * change of secrets invalidates the sessions of the connectors it names. The plugins are started
 * after this service, so they are looked up at the moment of use.
 */
import type { ConnectorSetup } from '@corvelane/agents/connectors/connector-setup';
import { runConnectorsFor } from '@corvelane/agents/connectors/for-run';
import { hasBundleIn, runtimeMissingPredicate } from '@corvelane/agents/connectors/runtime-missing';
import { SessionPool } from '@corvelane/agents/connectors/sessions/session-pool';
import { cacheStore } from '@corvelane/agents/connectors/tools/tool-cache';
import { findOnPath } from '@corvelane/agents/programs/process/find-on-path';
import type { Persona } from '@corvelane/protocol';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { Service, Workspace } from '../../workspace/workspace.ts';
import { connectorRows, type ConnectedFromCatalog, type ConnectorServices } from './connector-services.ts';
import { createConnectorHandlers } from './handlers.ts';
import { shellSecrets, tellRefused } from './shell-secrets.ts';

/** How long the programs of connectors have to end. */
const ENDING_MS = 5_000;

interface Connectors {
  /** What an agent may use. */
  forPersona(persona: Persona): Promise<ConnectorSetup | null>;
  /** Whoever stops a plugin closes its sessions here. */
  readonly pool: SessionPool;
  readonly connectedFromCatalog: Emitter<ConnectedFromCatalog>;
}

/** The tool servers that agents may use, and what windows ask about them. */
export const connectors: Service<Connectors> = {
  start(workspace, ending) {
    const { engine, secrets, shell, start } = workspace;
    const held = shellSecrets(secrets);
    // Plugins start later.
    const gate = () => workspace.plugins.connectors;
    // The hooks below call gate() each time they run; looking the plugins up here, while this
    // service starts, would be too early.
    const pool = new SessionPool({
      secrets: held,
      places: start,
      appVersion: start.appVersion,
      plugins: {
        stopped: (pluginId) => gate().stopped(pluginId),
        launch: (connector) => gate().launch(connector),
        launched: (connector, launch) => gate().launched(connector, launch),
        launchFailed: (connector, launch) => gate().launchFailed(connector, launch),
      },
      onRefused: tellRefused(secrets, shell.tell),
    });
    ending.add('the connectors', () => pool.closeAll(), ENDING_MS);
    secrets.changed.on(({ connectorIds }) => {
      // Not awaited, so the listener returns at once and the named connectors are invalidated side
      // by side.
      for (const id of connectorIds) void pool.invalidate(id);
    });
    return {
      pool,
      connectedFromCatalog: new Emitter('a new connector was not taken up'),
      async forPersona(persona) {
        // Built on each call, because it reads workspace.connectors, which does not exist until
        // start has returned.
        const services = servicesOf(workspace);
        // A row may lack its connector. The flatMap below drops such a row: three rows of which
        // one has none give two connectors.
        const rows = await connectorRows(services, 'trusted');
        return runConnectorsFor(
          persona,
          rows.flatMap(({ connector }) => connector ?? []),
          { pool, secrets: held, runtimeMissing: services.runtimeMissing, workspaceRoot: engine.root },
        );
      },
    };
  },
  handlers: (workspace) => createConnectorHandlers(servicesOf(workspace)),
};

/**
 * Needs a workspace whose connectors service has started, since it takes the pool from there. Runs
 * and handlers both go through it, so they work on the same pool.
 */
function servicesOf(workspace: Workspace): ConnectorServices {
  const { client, connectors: running, engine, start } = workspace;
  return {
    client,
    pool: running.pool,
    cache: cacheStore(engine.root),
    plugins: () => workspace.plugins.connectors,
    runtimeMissing: runtimeMissingPredicate({
      finds: (command) => findOnPath(command) !== null,
      hasBundle: hasBundleIn(start.connectorsDir),
    }),
    // Without an id the event has no `id` key at all, rather than one that is undefined.
    changed: (id) => engine.events.emit({ type: 'connector.changed', ...(id !== undefined && { id }) }),
    connectedFromCatalog: (connected) => running.connectedFromCatalog.emit(connected),
  };
}
