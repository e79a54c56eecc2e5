// Agents see a connector's tools under its slug, so that the tools of two servers never collide.
import { MCP_SERVER_NAME } from '../agents/external-agents.ts';

const SLUG_LENGTH = 24;
const SEPARATOR = '__';

export function connectorSlug(connectorName: string): string {
  const slug = connectorName
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .slice(0, SLUG_LENGTH);
  // The workspace's own tools carry that name.
  return slug === MCP_SERVER_NAME ? `${slug}_connector` : slug;
}

export function splitPrefixedToolName(name: string): { slug: string; tool: string } | null {
  const at = name.indexOf(SEPARATOR);
  return at > 0 ? { slug: name.slice(0, at), tool: name.slice(at + SEPARATOR.length) } : null;
}
