import { loadSettings } from '@corvelane/core/workspace/settings';
import { Mutex } from '@corvelane/storage';
import type { Workspace } from '../../workspace/workspace.ts';
import type { ConnectedFromCatalog } from '../connectors/connector-services.ts';
import { keepRecord } from './keep-record.ts';

/** Several connectors may come at once, and an agent may wait for each of them. */
const connecting = new Mutex();

/** Switches installed agents on for a connector that they waited for. */
export const connectWaitingAgents = (workspace: Workspace, connected: ConnectedFromCatalog): Promise<void> =>
  connecting.run(() => connect(workspace, connected));

async function connect(workspace: Workspace, { catalogId, connectorId }: ConnectedFromCatalog): Promise<void> {
  const { client, engine, orchestrator } = workspace;
  const { templates } = await loadSettings(engine.root);
  for (const record of Object.values(templates)) {
    const waits = (grant: (typeof record.grants)[number]): boolean => !grant.connected && grant.connector === catalogId;
    const waiting = record.grants.filter(waits);
    if (waiting.length === 0) continue;
    /* oxlint-disable no-await-in-loop -- two templates may have set up the same agent */
    for (const { agent: name, mode } of waiting) {
      const agent = (await orchestrator.personas()).find((persona) => persona.name === name);
      if (!agent) continue;
      const began = { connectors: agent.connectors ?? {} };
      const patch = { connectors: { ...began.connectors, [connectorId]: mode } };
      await client['agent.update']({ agentId: agent.id, patch, began });
    }
    const grants = record.grants.map((grant) => (waits(grant) ? { ...grant, connected: true } : grant));
    await keepRecord(workspace, { ...record, grants });
    /* oxlint-enable no-await-in-loop */
  }
}
