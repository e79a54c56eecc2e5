import { ArtifactFetchInit } from '@corvelane/protocol/ipc/artifact-fetch';
import { matchesLocalAddress, namesNonPublicAddress, parseWebUrl } from '@corvelane/protocol/model/network/addresses';
import { domainApproved } from '@corvelane/protocol/model/network/approved-domains';
import { BRIDGE_REFUSALS } from '@corvelane/protocol/model/pages/artifacts';
import { refuse } from './refusals.ts';

/** The addresses that a frame's document names, and those of them that the person allows. */
export interface ReachableHosts {
  domains: () => readonly string[];
  localAddresses: () => readonly string[];
  approvedDomains: () => readonly string[];
  approvedLocalAddresses: () => readonly string[];
}

/** Says early, and in a sentence for the document's author, what the engine would refuse too. */
export function checkFetch(url: string, hosts: ReachableHosts): void {
  const host = parseWebUrl(url)?.hostname.toLowerCase();
  if (host === undefined) refuse(`Only http and https URLs can be fetched: ${url}`);
  const isDeclaredLocal = matchesLocalAddress(hosts.localAddresses(), url);
  if (isDeclaredLocal || namesNonPublicAddress(host)) {
    if (isDeclaredLocal && matchesLocalAddress(hosts.approvedLocalAddresses(), url)) return;
    refuse(BRIDGE_REFUSALS.localAddressNotAllowed(host));
  }
  if (!domainApproved(host, hosts.domains())) refuse(BRIDGE_REFUSALS.hostNotDeclared(host));
  if (!domainApproved(host, hosts.approvedDomains())) refuse(BRIDGE_REFUSALS.hostNotApproved(host));
}

export function fetchOptions(init: unknown): ArtifactFetchInit {
  const options = ArtifactFetchInit.safeParse(init ?? {});
  return options.data ?? refuse('fetch options must be a method, string headers and a text body.');
}
