import type { OfferedTool } from './vendor.ts';

/** A tool of one of the servers, from the name under which a program knows it. */
export function offeredTool(
  name: string,
  servers: ReadonlySet<string>,
  prefixOf: (server: string) => string,
): OfferedTool | null {
  for (const server of servers) {
    const prefix = prefixOf(server);
    if (name.startsWith(prefix)) return { server, tool: name.slice(prefix.length) };
  }
  return null;
}
