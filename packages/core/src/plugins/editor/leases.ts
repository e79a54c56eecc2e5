import { canonicalResource } from '@corvelane/protocol/model/paths/canonical-resource';
import type { Plugins } from '../plugins.ts';

/**
 * Lets the editor scripts of plugins work on the page that a window edits now, and takes every other page from them. The
 * leases go to all windows; the answer is the page as the engine names it.
 */
export async function leaseEditor(
  { listed, trusted, grants, broker, engine }: Plugins,
  given: string,
): Promise<string | null> {
  const page = canonicalResource(given);
  const resource = page ?? given;
  for (const { name: pluginId, manifest } of await listed.list()) {
    if (manifest?.extension?.editor === undefined) continue;
    // oxlint-disable-next-line no-await-in-loop -- a large package is read whole, and others have work to do as well
    const found = await trusted.read(pluginId);
    const code = found ? grants.status(found).code : 'not-enabled-here';
    const decision = broker.decide({
      pluginId,
      capability: 'editor',
      resource,
      currentPage: resource,
      ...(code !== 'enabled' && { stopped: code }),
    });
    const lease =
      decision === 'allow' && page !== null
        ? { pluginId, page, capabilities: ['editor'] as ['editor'], issuedAt: new Date().toISOString() }
        : null;
    engine.events.emit({ type: 'plugin.editorLease', pluginId, lease });
  }
  return page;
}
