import type { PluginGrant, PluginGrantEntry } from '@corvelane/protocol/model/plugins/plugin-grants';
import type { PluginStatus } from '@corvelane/protocol/model/plugins/plugins';
import type { PluginPackage } from '../packages/plugin-store.ts';
import { newDemands } from './permission-changes.ts';

/** What the shell keeps of plugins on this computer. */
export interface ToldGrants {
  readonly grants: readonly PluginGrantEntry[];
  /** The plugins that the person switched off. */
  readonly disabled: readonly string[];
  /** Counts up with each telling. */
  readonly seq: number;
}

/** Who switched a plugin off: the person, or the sandbox for as long as the workspace is open. */
type DisableReason = 'none' | 'person' | 'session';

/** "approved" also means that other files were, or that the approval went over to them. */
type GrantChange = 'approved' | 'revoked' | 'disabled' | 'enabled';

/** Which plugins may run on this computer, and with what. */
export class PluginGrants {
  readonly #workspaceId: string;
  #entries: ReadonlyMap<string, PluginGrantEntry> = new Map();
  #disabled: ReadonlySet<string> = new Set();
  readonly #stopped = new Set<string>();
  #seq = 0;

  constructor(workspaceId: string) {
    this.#workspaceId = workspaceId;
  }

  /** Takes over what the shell tells, unless it told something newer already. Answers what became of which plugin. */
  replace({ grants, disabled, seq }: ToldGrants): Map<string, GrantChange> {
    const changes = new Map<string, GrantChange>();
    if (seq <= this.#seq) return changes;
    const [oldEntries, oldDisabled] = [this.#entries, this.#disabled];
    this.#seq = seq;
    this.#entries = new Map(grants.map((entry) => [entry.grant.pluginId, entry]));
    this.#disabled = new Set(disabled);
    for (const id of new Set([...oldEntries.keys(), ...this.#entries.keys()])) {
      const [before, now] = [oldEntries.get(id), this.#entries.get(id)];
      const [wasOff, isOff] = [oldDisabled.has(id), this.#disabled.has(id)];
      if (!now) changes.set(id, 'revoked');
      else if (before && wasOff !== isOff) changes.set(id, isOff ? 'disabled' : 'enabled');
      else if (before?.grant.fingerprint !== now.grant.fingerprint) changes.set(id, 'approved');
    }
    return changes;
  }

  entry(pluginId: string): PluginGrantEntry | undefined {
    return this.#entries.get(pluginId);
  }

  /** Nothing either while the person has the plugin switched off. */
  grant(pluginId: string): PluginGrant | undefined {
    return this.#disabled.has(pluginId) ? undefined : this.entry(pluginId)?.grant;
  }

  disableReason(pluginId: string): DisableReason {
    if (this.#disabled.has(pluginId)) return 'person';
    return this.#stopped.has(pluginId) ? 'session' : 'none';
  }

  stopForSession(pluginId: string): void {
    this.#stopped.add(pluginId);
  }

  giveNewStart(pluginId: string): void {
    this.#stopped.delete(pluginId);
  }

  /**
   * The approval that a package has. One with other files than those approved is the same plugin only in the workspace in
   * which the person approved it; in a stranger's folder it merely has the same name.
   */
  entryFor({ name, fingerprint }: PluginPackage): PluginGrantEntry | undefined {
    const entry = this.entry(name);
    const isSame = entry?.grant.fingerprint === fingerprint || entry?.grant.workspaceId === this.#workspaceId;
    return isSame ? entry : undefined;
  }

  status(found: PluginPackage): PluginStatus {
    const { name, manifest, error, fingerprint } = found;
    if (error !== undefined) {
      return manifest
        ? { code: 'broken-package', sentence: error }
        : { code: 'broken-manifest', sentence: `The plugin's details could not be read: ${error}` };
    }
    const entry = this.entryFor(found);
    if (!entry) return { code: 'not-enabled-here', sentence: 'Not enabled on this computer' };
    const reason = this.disableReason(name);
    if (reason === 'person') return { code: 'disabled', sentence: 'Disabled' };
    if (reason === 'session') {
      return { code: 'disabled-session-errors', sentence: 'Disabled for this session after repeated errors' };
    }
    if (entry.grant.fingerprint === fingerprint) return { code: 'enabled', sentence: 'Enabled' };
    const added = newDemands(entry, found);
    return added.length > 0
      ? { code: 'update-needs-approval', sentence: 'Update waiting: it asks for wider permissions', added }
      : { code: 'stopped-files-changed', sentence: 'Stopped: its files changed since you approved it' };
  }
}
