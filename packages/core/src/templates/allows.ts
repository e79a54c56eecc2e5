// Sentences that tell the person, before anything is written, what a template's things may do from then on.
import { isUnderFolder, type AgentDefinition, type ConnectorDefinition } from '@corvelane/protocol';
import { declaredDomainsOf } from '@corvelane/protocol/model/network/domains';
import { declaredScopes } from '@corvelane/protocol/model/pages/artifacts';

/**
 * Two items give "A and B", three give "A, B, and C".
 */
const listed = (items: readonly string[]): string => new Intl.ListFormat('en').format(items);

export function agentAllows(name: string, { spaces, trusted }: Pick<AgentDefinition, 'spaces' | 'trusted'>): string {
  // An empty `spaces` list means no limit, so it reads as the whole workspace and not as no
  // access.
  const where = spaces.length > 0 ? `in ${listed(spaces)}` : 'everywhere in this workspace';
  return trusted
    ? `${name} reads and changes pages ${where}, without asking you.`
    : `${name} reads pages ${where}. You approve what it changes.`;
}

export const firstRunAllows = (agent: string): string =>
  `${agent} starts once everything is installed, and changes the new pages without asking you.`;

export function artifactAllows(path: string, html: string, ownFolders: readonly string[]): string[] {
  const scopes = declaredScopes(html);
  // `isGrantable` turns down a path with a `.` or `..` part whatever the folders are, so
  // `New/../Finance` lands in `others` even when `New` is an own folder.
  const own = scopes.filter((scope) => isGrantable(scope, ownFolders));
  const others = scopes.filter((scope) => !own.includes(scope));
  const hosts = declaredDomainsOf(html);
  // A sentence appears only when its list has entries, so an artifact that declares nothing yields
  // an empty array.
  return [
    ...(own.length > 0 ? [`${path} reads and changes pages in ${listed(own)}.`] : []),
    ...(others.length > 0 ? [`${path} asks you before it uses ${listed(others)}.`] : []),
    ...(hosts.length > 0 ? [`${path} exchanges data with ${listed(hosts)}.`] : []),
  ];
}

export function connectorAllows(name: string, { transport, url = '', command = '', args = [] }: ConnectorDefinition) {
  return transport === 'stdio'
    ? `${name} runs a program on this computer, once you agree: ${[command, ...args].join(' ')}`
    : `${name} connects agents to ${URL.parse(url)?.host ?? url}.`;
}

/** Whether a folder that an artifact wants lies in one of those that it may have without a question. */
export const isGrantable = (scope: string, folders: readonly string[]): boolean =>
  scope.split('/').every((name) => name !== '..' && name !== '.') &&
  folders.some((folder) => isUnderFolder(folder, scope));
