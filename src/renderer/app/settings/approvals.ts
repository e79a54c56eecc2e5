import { ANY_HOST } from '@corvelane/protocol/model/network/approved-domains';
import {
  approvedHostKey,
  approvedHostsOf,
  type PersonalSettings,
} from '@corvelane/protocol/model/settings/personal-settings';
import type { AccountLink } from './account-link.ts';
import { withEntry } from './patches.ts';
import type { SettingsStore } from './settings-store.ts';

/** What agents and artifacts may reach: hosts on the web, and for single artifacts local addresses and folders. */
export function approvals(
  { values, stored, change, changeNow }: SettingsStore,
  account: AccountLink,
  flushNow: () => Promise<void>,
) {
  /** The account keeps hosts one by one. Until it holds some of this workspace, it is sent the whole list. */
  let hostsInAccount = false;
  let beforeHostChange = async (): Promise<void> => {};
  let lastHostChange = Promise.resolve();

  function tellHosts(hosts: readonly string[], changed: Record<string, boolean>): Record<string, boolean> {
    const known = hostsInAccount ? {} : Object.fromEntries(hosts.map((host) => [host, true]));
    hostsInAccount = true;
    const id = account.workspaceId();
    return Object.fromEntries(
      Object.entries({ ...known, ...changed }).map(([host, approved]) => [approvedHostKey(id, host), approved]),
    );
  }

  async function changeHost(host: string, approved: boolean): Promise<void> {
    await beforeHostChange();
    await flushNow();
    const others = (await stored()).ai.approvedDomains.filter((other) => other !== host);
    const approvedDomains = approved ? [...others, host] : others;
    const synced = account.workspaceId() ? { approvedHosts: tellHosts(approvedDomains, { [host]: approved }) } : {};
    change({ ai: { approvedDomains } }, { synced });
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

    learnHosts: (settings: PersonalSettings): void => {
      const id = account.workspaceId();
      hostsInAccount = id !== '' && approvedHostsOf(settings.approvedHosts, id) !== null;
    },
    /** Sends the list, if the account lacks it and it says more than the default. */
    publishHosts: (): void => {
      const hosts = values.approvedDomains();
      const isDefault = hosts.length === 1 && hosts[0] === ANY_HOST;
      if (!hostsInAccount && !isDefault) account.tell({ approvedHosts: tellHosts(hosts, {}) });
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
