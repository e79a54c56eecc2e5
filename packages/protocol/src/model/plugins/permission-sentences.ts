// The plain sentences in which a person learns, before approving a plugin, what it can and cannot do.
import type { PluginCapabilityId, PluginNetworkPermission, PluginScopeKind } from './plugin-permissions.ts';
import { ANY_WEBSITE } from './plugin-permissions.ts';
import type { PluginManifest } from './plugins.ts';

/**
 * Turns a plugin's manifest into the three lists of an install sheet. installSheet hands the
 * manifest to canList, cannotList and addsList; the first two also take runsProgram, because a
 * connector run as a program adds one sentence and withdraws another. No state is kept between
 * calls. sentenceDomainParts works on a finished sentence instead, splitting out the domains so
 * that they can be told from the words around them.
 */
export const SCOPE_TEXT: Readonly<Record<PluginScopeKind, string>> = {
  workspace: 'this workspace',
  'current-page': 'the current page',
};
export const OUTSIDE_FILES_SENTENCE = 'Cannot see files outside Corvelane';
export const RUNS_PROGRAM_SENTENCE = 'Runs a connector as a program on your computer, which these limits do not cover';

/**
 * The scope matters to read, edit and delete, and the network argument to network alone. There is
 * no default case, so a new capability id needs its own case here to get a sentence.
 */
export function capabilitySentence(
  id: PluginCapabilityId,
  scope: PluginScopeKind = 'workspace',
  network?: PluginNetworkPermission,
): string {
  switch (id) {
    case 'read':
      return `Can read pages in ${SCOPE_TEXT[scope]}`;
    case 'edit':
      return `Can create and edit pages in ${SCOPE_TEXT[scope]}`;
    case 'delete':
      return `Can delete pages in ${SCOPE_TEXT[scope]}`;
    case 'ai':
      return 'Can use AI, billed to this workspace';
    case 'network':
      // Without domains the sentence would break off after "to", so canList asks for it only when
      // the manifest has a domain list.
      return `Can connect to ${(network?.domains ?? []).join(', ')}`;
    case 'storage':
      return 'Can keep its own data in this workspace';
    case 'editor':
      return 'Can change text as you type, in the page you’re editing';
  }
}

export const localAddressSentence = (entries: readonly string[]): string =>
  `Can connect to ${entries.join(', ')} on your computer or local network`;

interface InstallSheet {
  can: string[];
  cannot: string[];
  adds: string[];
}

export const installSheet = (manifest: PluginManifest, runsProgram: boolean): InstallSheet => ({
  can: canList(manifest, runsProgram),
  cannot: cannotList(manifest, runsProgram),
  adds: addsList(manifest),
});

/**
 * The order of the pushes is the order of the sentences in the list.
 */
function canList({ permissions = {}, extension }: PluginManifest, runsProgram: boolean): string[] {
  const { read, edit, delete: remove, ai, network, storage } = permissions;
  const can: string[] = [];
  if (read && network?.domains) {
    // One sentence for both, since together they can carry content away.
    can.push(readAndSendSentence(read, network.domains));
  } else {
    if (read) can.push(capabilitySentence('read', read));
    if (network?.domains) can.push(capabilitySentence('network', undefined, network));
  }
  // Local addresses get their own sentence, even when the domains were already merged with the
  // read permission.
  if (network?.localAddresses) can.push(localAddressSentence(network.localAddresses));
  if (edit) can.push(capabilitySentence('edit', edit));
  if (remove) can.push(capabilitySentence('delete', remove));
  // Typing access follows from the extension having an editor part, not from an entry in
  // permissions.
  if (extension?.editor) can.push(capabilitySentence('editor'));
  if (ai) can.push(capabilitySentence('ai'));
  if (storage) can.push(capabilitySentence('storage'));
  if (runsProgram) can.push(RUNS_PROGRAM_SENTENCE);
  return can;
}

/**
 * Reading the whole workspace plus any website gets the bluntest wording. Otherwise both limits
 * are named: 'current-page' with a.org and b.org gives "Can read pages in the current page and
 * send data to a.org, b.org".
 */
function readAndSendSentence(read: PluginScopeKind, domains: readonly string[]): string {
  if (read === 'workspace' && domains.includes(ANY_WEBSITE))
    return 'Can send anything in this workspace to any website';
  return `Can read pages in ${SCOPE_TEXT[read]} and send data to ${domains.join(', ')}`;
}

function cannotList({ permissions = {} }: PluginManifest, runsProgram: boolean): string[] {
  const { network, optional } = permissions;
  const cannot: string[] = [];
  if (!network) cannot.push('Cannot reach any website');
  else if (!network.domains?.includes(ANY_WEBSITE)) cannot.push('Cannot reach other websites');
  if (!runsProgram) cannot.push(OUTSIDE_FILES_SENTENCE);
  // A delete permission that is merely optional is enough to withhold this promise.
  if (!permissions.delete && !optional?.delete) cannot.push('Cannot delete pages');
  return cannot;
}

export function addsList({ contributes = {}, skills, connectors, theme }: PluginManifest): string[] {
  return [
    ...counted(contributes.commands, 'command'),
    ...(contributes.views ?? []).map(({ place }) => (place === 'panel' ? 'a panel view' : 'a full-pane view')),
    ...counted(skills, 'skill'),
    ...counted(connectors, 'connector'),
    ...(theme === undefined ? [] : ['a theme']),
    ...(contributes.slash ?? []).map(({ token }) => `the /${token} slash command`),
  ];
}

/**
 * One command gives "a command", three give "3 commands", and a missing or empty list adds
 * nothing. The plural is a bare "s", so the noun must form it that way.
 */
function counted(items: readonly unknown[] = [], noun: string): string[] {
  if (items.length === 0) return [];
  return [items.length === 1 ? `a ${noun}` : `${items.length} ${noun}s`];
}

interface SentencePart {
  text: string;
  domain: boolean;
}

/** The sentence in parts that tell the named domains from the rest; joined they are the sentence again. */
export function sentenceDomainParts(sentence: string, domains: readonly string[]): SentencePart[] {
  // Longest first, so that with example.co and example.com the text "example.com" is not cut after
  // "example.co". An empty domain would match everywhere with length 0, and the loop below would
  // never advance.
  const longestFirst = domains.filter((domain) => domain !== '').toSorted((a, b) => b.length - a.length);
  const parts: SentencePart[] = [];
  let plain = '';
  // Flushes the plain text gathered so far. It skips an empty run, so two adjacent domains leave
  // no blank part between them.
  const endPlain = () => {
    if (plain) parts.push({ text: plain, domain: false });
    plain = '';
  };
  for (let at = 0; at < sentence.length;) {
    const domain = longestFirst.find((candidate) => sentence.startsWith(candidate, at));
    if (domain !== undefined) {
      endPlain();
      parts.push({ text: domain, domain: true });
    } else {
      plain += sentence[at];
    }
    at += domain?.length ?? 1;
  }
  endPlain();
  return parts;
}
