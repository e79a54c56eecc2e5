/*
 * Reads and changes the settings.json of a workspace. A change is a patch that is laid over the
 * current settings, checked against the schema and only then given to the store to write. The
 * patch is worked out inside the store's update, so a change that builds on the current value,
 * such as one more approved domain, does not start from an outdated one.
 */
import { INVALID_PARAMS, issueSentence, RpcError } from '@corvelane/protocol';
import { WorkspaceSettingsFile, type WorkspaceSettingsPatch } from '@corvelane/protocol/model/settings/settings';
import type { StoredFormat } from '@corvelane/storage/stored-format';
import { versionedJsonStore, type VersionedStore } from '@corvelane/storage/versioned-store';
import { appFolder } from './app-folder.ts';

const SETTINGS_FORMAT: StoredFormat = { key: 'schemaVersion', version: 2 };
/**
 * Every default comes from the schema itself; a required member without one would make this throw
 * on import.
 */
export const DEFAULT_SETTINGS: Readonly<WorkspaceSettingsFile> = WorkspaceSettingsFile.parse({});

// One store for each folder: its lock is what keeps two changes from overwriting each other.
const stores = new Map<string, VersionedStore<WorkspaceSettingsFile>>();

/**
 * Stores are found by the text of `root`, so callers have to spell the same folder the same way to
 * share one.
 */
function storeOf(root: string): VersionedStore<WorkspaceSettingsFile> {
  let store = stores.get(root);
  if (!store) {
    store = versionedJsonStore({
      filePath: appFolder(root, 'settings.json'),
      schema: WorkspaceSettingsFile,
      format: SETTINGS_FORMAT,
      // A copy, since `Readonly` holds back only the type checker, and only at the top level.
      fresh: () => structuredClone(DEFAULT_SETTINGS),
    });
    stores.set(root, store);
  }
  return store;
}

export const loadSettings = (root: string): Promise<WorkspaceSettingsFile> => storeOf(root).read();

/** Stores the changed settings and answers them. */
export const updateSettings = (root: string, patch: WorkspaceSettingsPatch): Promise<WorkspaceSettingsFile> =>
  changeSettings(root, () => patch);

/** The same where the change depends on what the settings say at that moment. Null changes nothing. */
export function changeSettings(
  root: string,
  change: (current: WorkspaceSettingsFile) => WorkspaceSettingsPatch | null,
): Promise<WorkspaceSettingsFile> {
  return storeOf(root).update((current) => {
    const patch = change(current);
    if (!patch) return { result: current };
    const checked = WorkspaceSettingsFile.safeParse(patched(current, patch), { reportInput: true });
    if (!checked.success) throw new RpcError(issueSentence(checked.error.issues[0]), INVALID_PARAMS);
    return { write: checked.data, result: checked.data };
  });
}

/** Lets agents read from one more web domain, and answers all that are approved. */
export async function approveDomain(root: string, domain: string): Promise<string[]> {
  // Input that comes down to an empty text is treated like a domain already approved: nothing is
  // written and the current list is answered.
  const approved = domain.toLowerCase().replace(/^\./, '').trim();
  const { ai } = await changeSettings(root, ({ ai: { approvedDomains } }) =>
    !approved || approvedDomains.includes(approved)
      ? null
      : { ai: { approvedDomains: [...approvedDomains, approved] } },
  );
  return ai.approvedDomains;
}

/**
 * Merges one level deep: a member named in the patch replaces the old one whole, so a list must be
 * passed complete. The version is kept from the current settings, and a new section has to be
 * added here or it is dropped.
 */
function patched(current: WorkspaceSettingsFile, patch: WorkspaceSettingsPatch): WorkspaceSettingsFile {
  return {
    schemaVersion: current.schemaVersion,
    profile: { ...current.profile, ...patch.profile },
    ai: { ...current.ai, ...patch.ai },
    artifacts: { ...current.artifacts, ...patch.artifacts },
    account: { ...current.account, ...patch.account },
    templates: { ...current.templates, ...patch.templates },
    agents: { ...current.agents, ...patch.agents },
    plugins: { ...current.plugins, ...patch.plugins },
    files: { ...current.files, ...patch.files },
    ui: { ...current.ui, ...patch.ui },
  };
}
