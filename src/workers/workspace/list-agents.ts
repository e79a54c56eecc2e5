import { loadSettings } from '@corvelane/core/workspace/settings';
import type { OpenedFolder } from './workspace.ts';

/** Who the agents are: pages, for which a window need not wait until the services have started. */
export async function listAgents({ engine, client }: Pick<OpenedFolder, 'engine' | 'client'>) {
  const { loadPersonasWithReport } = await import('@corvelane/agents/personas/load');
  return loadPersonasWithReport(client, (await loadSettings(engine.root)).agents.assistant);
}
