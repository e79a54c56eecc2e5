import { ANY_HOST } from '@corvelane/protocol/model/network/approved-domains';
import {
  approvedHostKey,
  approvedHostsOf,
  mergePersonalSettings,
  type PersonalSettings,
  type PersonalSettingsChanges,
} from '@corvelane/protocol/model/settings/personal-settings';
import type { AccountLink } from './account-link.ts';
import type { deviceState } from './device-state.ts';
import { withEntry } from './patches.ts';
import type { SettingsStore } from './settings-store.ts';

/** What agents and artifacts may reach: hosts on the web, and for single artifacts local addresses and folders. */
export function approvals(
  { values, stored, change, changeNow }: SettingsStore,
  account: AccountLink,
  device: Pick<ReturnType<typeof deviceState>, 'untoldHosts' | 'keepUntoldHosts'>,
  flushNow: () => Promise<void>,
) {
  /** Whether the account holds hosts of a cloud workspace, as far as it has said so. */
  let known: { workspaceId: string; held: boolean } | null = null;
  let beforeHostChange = async (): Promise<void> => {};
  let lastHostChange = Promise.resolve();

  /** The account keeps hosts one by one. Until it holds some of this workspace, it is sent the whole list. */
  function tellHosts(hosts: readonly string[], changed: Record<string, boolean>): PersonalSettingsChanges {
    const workspaceId = account.workspaceId();
    if (!workspaceId) return {};
    const keyed = (entries: Record<string, boolean>): Record<string, boolean> =>
      Object.fromEntries(Object.entries(entries).map(([host, on]) => [approvedHostKey(workspaceId, host), on]));
    if (known?.workspaceId !== workspaceId) {
      // The whole list could bring back what another device has taken back, so this waits for what the account says.
      device.keepUntoldHosts({ ...device.untoldHosts(), ...keyed(changed) });
      return {};
    }
    const others = known.held ? {} : Object.fromEntries(hosts.map((host) => [host, true]));
    known = { workspaceId, held: true };
    return { approvedHosts: keyed({ ...others, ...changed }) };
  }

  async function changeHost(host: string, approved: boolean): Promise<void> {
    await beforeHostChange();
    await flushNow();
    const others = (await stored()).ai.approvedDomains.filter((other) => other !== host);
    const approvedDomains = approved ? [...others, host] : others;
    change({ ai: { approvedDomains } }, { synced: tellHosts(approvedDomains, { [host]: approved }) });
  }

  /** One change after the other, since each builds on the list that the last one left. */
  function inTurn(typed: string, approved: boolean): Promise<void> {
    const host = typed.trim().toLowerCase();
    if (!host) return Promise.resolve();
    const changed = lastHostChange.then(() => changeHost(host, approved));
    lastHostChange = changed.catch(() => {});
    return changed;
  }

  return {
    grantDomain: (host: string) => inTurn(host, true),
    revokeDomain: (host: string) => inTurn(host, false),
    /** Runs first, so that the list is built on the newest that the account holds. */
    onBeforeHostChange: (hook: () => Promise<void>): void => void (beforeHostChange = hook),

    /** Takes in what the account holds, and answers it with what was changed here before anybody knew. */
    learnHosts: (settings: PersonalSettings): PersonalSettings => {
      const workspaceId = account.workspaceId();
      if (!workspaceId) return settings;
      const held = approvedHostsOf(settings.approvedHosts, workspaceId) !== null;
      known = { workspaceId, held };
      const untold = Object.entries(device.untoldHosts());
      const isOurs = ([key]: [string, boolean]): boolean => key.startsWith(approvedHostKey(workspaceId, ''));
      const approvedHosts = Object.fromEntries(untold.filter(isOurs));
      if (Object.keys(approvedHosts).length === 0) return settings;
      device.keepUntoldHosts(Object.fromEntries(untold.filter((entry) => !isOurs(entry))));
      if (!held) return settings; // it is sent the whole list
      account.tell({ approvedHosts });
      return mergePersonalSettings(settings, { approvedHosts });
    },
    /** Sends the list, if the account lacks it and it says more than the default. */
    publishHosts: (): void => {
      const hosts = values.approvedDomains();
      const isDefault = hosts.length === 1 && hosts[0] === ANY_HOST;
      if (!known?.held && !isDefault) account.tell(tellHosts(hosts, {}));
    },

    setArtifactGrants: (artifact: string, folders: readonly string[]) =>
      changeNow('artifacts', { artifacts: { grants: withEntry(values.artifactGrants(), artifact, [...folders]) } }),
    setArtifactLocalAddresses: (artifact: string, addresses: readonly string[]) => {
      const left = addresses.length > 0 ? [...addresses] : null;
      const localAddresses = withEntry(values.artifactLocalAddresses(), artifact, left);
      return changeNow('artifacts', { artifacts: { localAddresses } });
    },
  };
}
