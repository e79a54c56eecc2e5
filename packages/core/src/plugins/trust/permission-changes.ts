import {
  capabilitySentence,
  localAddressSentence,
  RUNS_PROGRAM_SENTENCE,
} from '@corvelane/protocol/model/plugins/permission-sentences';
import type { PluginGrantEntry } from '@corvelane/protocol/model/plugins/plugin-grants';
import { scopeKindRank, type PluginPermissions } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginPackage } from '../packages/plugin-store.ts';

/** One sentence for each thing that is asked for now and was not approved. What is optional has to be asked for anyway. */
function newPermissions(approved: PluginPermissions = {}, current: PluginPermissions = {}): string[] {
  const added: string[] = [];
  for (const id of ['read', 'edit', 'delete'] as const) {
    const [before, now] = [approved[id], current[id]];
    if (now && (!before || scopeKindRank(before) < scopeKindRank(now))) added.push(capabilitySentence(id, now));
  }
  for (const id of ['ai', 'storage'] as const) {
    if (current[id] && !approved[id]) added.push(capabilitySentence(id));
  }
  const known = new Set(approved.network?.domains?.map((domain) => domain.toLowerCase()));
  const domains = (current.network?.domains ?? []).filter((domain) => !known.has(domain.toLowerCase()));
  if (domains.length > 0) added.push(capabilitySentence('network', undefined, { domains }));

  const knownLocal = new Set(approved.network?.localAddresses);
  const local = (current.network?.localAddresses ?? []).filter((address) => !knownLocal.has(address));
  if (local.length > 0) added.push(localAddressSentence(local));
  return added;
}

/**
 * What the person has to be asked before a changed package may run. A program is asked about with every change: its new
 * code would run with all of the person's own rights.
 */
export function newDemands(
  { approvedPermissions, editsWhileTyping }: PluginGrantEntry,
  { manifest, runsProgram }: PluginPackage,
): string[] {
  const added = newPermissions(approvedPermissions, manifest?.permissions);
  if (manifest?.extension?.editor && !editsWhileTyping) added.push(capabilitySentence('editor'));
  if (runsProgram) added.push(RUNS_PROGRAM_SENTENCE);
  return added;
}
