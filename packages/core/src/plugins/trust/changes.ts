// What follows when the person decides something about a plugin, or its files change.
import type { Plugins } from '../plugins.ts';
import { newDemands } from './permission-changes.ts';
import type { ToldGrants } from './plugin-grants.ts';

/** Takes over what the shell keeps of plugins, and stops at once what may no longer run. */
export function takeGrants({ grants, runtime, watches, engine, closeConnectors }: Plugins, told: ToldGrants): void {
  const { events } = engine;
  for (const [pluginId, change] of grants.replace(told)) {
    if (change === 'revoked' || change === 'disabled') {
      runtime.evict(pluginId, change === 'revoked' ? 'not-enabled-here' : 'disabled');
      events.emit({ type: 'plugin.editorLease', pluginId, lease: null });
      closeConnectors(pluginId);
    }
    if (change === 'revoked') watches.forget(pluginId);
    if (change === 'revoked' || change === 'enabled') {
      runtime.giveNewStart(pluginId);
      grants.giveNewStart(pluginId);
      events.emit({ type: 'plugin.sessionReset', pluginId });
    }
    // Windows ask the shell and the engine on ways of their own, and may have looked too early.
    events.emit({ type: 'plugin.changed', id: pluginId });
  }
}

/**
 * A package whose files changed stops. When it asks for nothing that the person has not approved, the approval goes over to
 * the new files by itself; otherwise it waits for the person.
 */
async function packageChanged(plugins: Plugins, pluginId: string): Promise<void> {
  const { grants, trusted, runtime, closeConnectors, tellShell } = plugins;
  const approved = grants.entry(pluginId)?.grant.fingerprint;
  if (approved === undefined) return;
  const found = await trusted.read(pluginId);
  if (found?.fingerprint === approved) return;
  runtime.evict(pluginId, 'stopped-files-changed');
  closeConnectors(pluginId);
  const entry = found && grants.entryFor(found);
  if (!found?.fingerprint || !entry || newDemands(entry, found).length > 0) return;
  const { permissions, extension } = found.manifest!;
  tellShell({
    type: 'plugin.rebind',
    pluginId,
    expectedPriorFingerprint: approved,
    fingerprint: found.fingerprint,
    ...(permissions && { approvedPermissions: permissions }),
    ...(extension?.editor !== undefined && { editsWhileTyping: true }),
  });
}

/** Answers how to stop. */
export function followWorkspace(plugins: Plugins): () => void {
  const { engine, watches } = plugins;
  return engine.events.on((event) => {
    const work = event.type === 'plugin.changed' ? packageChanged(plugins, event.id) : watches.hear(event);
    work.catch((error: unknown) => console.error(`the plugins could not follow "${event.type}"`, error));
  });
}
