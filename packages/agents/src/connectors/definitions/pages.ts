// A connector is a page in an integrations folder: its frontmatter says how to reach the server, its body holds notes.
import { integrationsDirOf, MD_EXTENSION, pageBasename, safeFileName, type EngineHandlers } from '@corvelane/protocol';
import type { DefinitionScope } from '@corvelane/protocol';
import { ConnectorFrontmatter, type ConnectorListRow } from '@corvelane/protocol/model/connectors/connectors';
import { readFrontmatter, writePage, type Frontmatter } from '@corvelane/storage';
import { firstIssueInWords } from './issue-in-words.ts';

export function parseConnector(path: string, markdown: string): ConnectorListRow {
  const name = pageBasename(path);
  const unusable = (problem: string): ConnectorListRow => ({ connector: null, path, name, problem });
  try {
    const { data, content } = readFrontmatter(markdown);
    const checked = ConnectorFrontmatter.safeParse(data);
    if (!checked.success) return unusable(firstIssueInWords(checked.error.issues[0]));
    return { connector: { ...checked.data, name, notes: content.trim(), path }, path, name, problem: null };
  } catch (error) {
    return unusable((error instanceof Error && error.message) || 'could not be read');
  }
}

export const connectorPathFor = (name: string, scope: DefinitionScope = 'workspace'): string =>
  `${integrationsDirOf(scope)}/${safeFileName(name)}${MD_EXTENSION}`;

/** What a new page says of its connector. */
export type NewConnector = Omit<ConnectorFrontmatter, 'auth' | 'tools' | 'reviewed'> &
  Partial<Pick<ConnectorFrontmatter, 'auth'>>;

const KEY_ORDER = [
  'id',
  'catalog',
  'transport',
  'url',
  'headers',
  'auth',
  'secrets',
  'command',
  'args',
  'env',
  'signIn',
  'bundle',
] as const satisfies (keyof NewConnector)[];

const isEmpty = (value: unknown): boolean => typeof value === 'object' && Object.keys(value ?? {}).length === 0;

export const renderConnectorMarkdown = (connector: NewConnector): string =>
  writePage(withEntries({}, Object.fromEntries(KEY_ORDER.map((key) => [key, connector[key]]))), '');

type ConnectorPatch = Parameters<EngineHandlers['connector.update']>[0]['patch'];

/** Entries that the patch does not name stay as they are, also those that this version does not know. */
export function updateConnectorMarkdown(markdown: string, { notes, ...patch }: ConnectorPatch): string {
  const { data, content } = readFrontmatter(markdown);
  const { secrets } = patch;
  // A connector signs in with named secrets exactly when it has some.
  const auth = secrets ? { auth: secrets.length > 0 ? 'api-key' : null } : {};
  const body = notes ?? content.trim();
  return writePage(withEntries(data, { ...patch, ...auth }), body && `${body}\n`);
}

/** What is absent stays as it was, and what is empty goes. */
function withEntries(before: Frontmatter, entries: Frontmatter): Frontmatter {
  const fields = new Map(Object.entries(before));
  for (const [key, value] of Object.entries(entries)) {
    if (isEmpty(value)) fields.delete(key);
    else if (value !== undefined) fields.set(key, value);
  }
  return Object.fromEntries(fields);
}
