import type { FoundTool } from './vendor.ts';

/** A tool of one of the servers, from the name under which a program knows it. */
export function foundTool(
  name: string,
  servers: ReadonlySet<string>,
  prefixOf: (server: string) => string,
): FoundTool | null {
  for (const server of servers) {
    const prefix = prefixOf(server);
    if (name.startsWith(prefix)) return { server, tool: name.slice(prefix.length) };
  }
  return null;
}
