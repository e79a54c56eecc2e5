import { domainApproved } from '@corvelane/protocol/model/network/approved-domains';
import { declaredScopes } from '@corvelane/protocol/model/pages/artifacts';
import { declaredDomainsOf, declaredLocalAddressesOf } from '@corvelane/protocol/model/network/domains';
import { withinScopes } from '../../artifacts/scopes.ts';

/** What an artifact reaches, or asks to. */
export interface Reach {
  scopes: readonly string[];
  domains: readonly string[];
  localAddresses: readonly string[];
}

export const declaredReach = (html: string): Reach => ({
  scopes: declaredScopes(html),
  domains: declaredDomainsOf(html),
  localAddresses: declaredLocalAddressesOf(html),
});

/** What the artifact declares and the person has neither allowed nor declined. */
export function consentDue(declared: Reach, allowed: Reach, declined: Reach): Reach | null {
  const due = {
    scopes: declared.scopes.filter((scope) => !withinScopes(scope, allowed.scopes) && !declined.scopes.includes(scope)),
    domains: declared.domains.filter(
      (host) => !domainApproved(host, allowed.domains) && !declined.domains.includes(host),
    ),
    localAddresses: declared.localAddresses.filter(
      (address) => !allowed.localAddresses.includes(address) && !declined.localAddresses.includes(address),
    ),
  };
  return Object.values(due).some((list) => list.length) ? due : null;
}

export const scopeText = (scopes: readonly string[]): string =>
  scopes.map((scope) => `“${scope || 'everything'}”`).join(', ');
export const hostText = (hosts: readonly string[]): string => hosts.join(', ');

/** The questions of the card, one for each kind of address. */
export function consentQuestions({ scopes, domains, localAddresses }: Reach): string[] {
  const change = scopes.length ? `read and change ${scopeText(scopes)}` : '';
  const reach = domains.length ? `reach ${hostText(domains)}` : '';
  const wishes = [change, reach].filter(Boolean).join(' and to ');
  return [
    wishes && `Allow this artifact to ${wishes}?`,
    localAddresses.length &&
      `Allow this artifact to reach ${hostText(localAddresses)} on your computer or local network?`,
  ].filter((question) => typeof question === 'string' && question !== '') as string[];
}

/** What the person should know before answering. */
export function consentConsequences({ domains, localAddresses }: Reach, active: readonly string[]): string {
  return [
    `It can already read and change ${scopeText(active) || 'nothing'}. Every change it makes shows in the page's history, ` +
      'where you can undo it. Anything it reads could be copied into a page it can change or into its own saved state.',
    domains.length &&
      "A host it reaches can receive anything it reads. An approved host stays approved for this workspace's agents too, " +
        'and Settings lists them under AI.',
    localAddresses.length &&
      'A program or device it reaches can receive anything it reads. Allowing one here allows it for this file only, and ' +
        'Settings lists it under AI.',
  ]
    .filter(Boolean)
    .join(' ');
}
