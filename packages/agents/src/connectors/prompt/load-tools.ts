import { z } from '@corvelane/protocol';
import { tool, type Tool } from 'ai';
import type { ConnectorTools } from '../turn-connectors.ts';

interface Loadable {
  readonly definitions: ConnectorTools['definitions'];
  readonly onLoad: (names: readonly string[]) => Promise<void>;
}

/** Lets a model have the definitions of tools that it only knows by name. */
export const loadToolsTool = ({ definitions, onLoad }: Loadable): Tool =>
  tool({
    description:
      'Load connector tools named in the catalog above; they become callable on the next step. ' +
      'Answers with the names it loaded. Names not in the catalog come back under notFound.',
    inputSchema: z.object({
      names: z.array(z.string().min(1)).min(1).max(20).describe('Prefixed tool names from the catalog, 1–20'),
    }),
    async execute({ names }) {
      const asked = [...new Set(names)];
      const loaded = asked.filter((name) => definitions.has(name));
      // It notes by itself what it could not store, and the tools are there all the same.
      await onLoad(loaded).catch(() => undefined);
      return { loaded, notFound: asked.filter((name) => !definitions.has(name)) };
    },
  }) as Tool;
