// Agents see a connector's tools under its slug, so that the tools of two servers never collide.
import { MCP_SERVER_NAME } from '../agents/external-agents.ts';

const SLUG_LENGTH = 24;
const SEPARATOR = '__';

const slugOf = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .slice(0, SLUG_LENGTH);

/** The workspace's own tools carry that name. */
const unlikeOurs = (slug: string): string => (slug === MCP_SERVER_NAME ? `${slug}_connector` : slug);

export const connectorSlug = (connectorName: string): string => unlikeOurs(slugOf(connectorName));

/** The slug as it stands before the separator, whose underscores would swallow those at its end. */
export const toolSlugOfName = (connectorName: string): string => unlikeOurs(slugOf(connectorName).replace(/_+$/, ''));

/** For a name that gives no slug. The ids of plugins' connectors differ at their end, and are too long. */
export const toolSlugOfId = (connectorId: string): string =>
  connectorId.length > SLUG_LENGTH ? `cnx_${connectorId.slice(4 - SLUG_LENGTH)}` : connectorId;

export function splitPrefixedToolName(name: string): { slug: string; tool: string } | null {
  const at = name.indexOf(SEPARATOR);
  return at > 0 ? { slug: name.slice(0, at), tool: name.slice(at + SEPARATOR.length) } : null;
}
