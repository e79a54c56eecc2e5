import { setImmediate } from 'node:timers/promises';
import { localClient } from '@corvelane/agents/orchestrator/engine-client';
import { engineHandlers } from '@corvelane/core/handlers/engine-handlers';
import type { EngineHandlers } from '@corvelane/protocol';
import type { Ending } from '@corvelane/shared/ending';
import { listAgents } from './list-agents.ts';
import type { OpenedFolder, Service, Services, Workspace } from './workspace.ts';

export interface ServedWorkspace {
  /** Its services stand there one after another, as they start. */
  readonly workspace: Workspace;
  /** What the services answer, beside the folder itself, once the last of them has started. */
  readonly handlers: Promise<Partial<EngineHandlers>>;
}

/** Starts the services in the order of their list, as soon as they are wanted. */
export function startServices(
  folder: Omit<OpenedFolder, 'client'>,
  services: Services,
  ending: Ending,
  wanted: Promise<void>,
): ServedWorkspace {
  const { engine, person } = folder;
  const answers = { ...engineHandlers(engine), 'agent.list': () => listAgents(workspace) };
  const client = localClient({ handlers: answers, memories: engine.memories }, () => person, {
    cloudWorkspaceId: () => workspace.cloud.binding()?.workspaceId ?? null,
  });
  const workspace = { ...folder, client } as Workspace;

  for (const name of Object.keys(services)) {
    Object.defineProperty(workspace, name, {
      configurable: true,
      get: () => {
        throw new Error(`"${name}" has not started; it stands later in the list of services`);
      },
    });
  }
  const handlers = wanted.then(async () => {
    const started = await startEach(workspace, services, ending);
    // The client looks its answers up at each call, so from now on it has these as well.
    Object.assign(answers, started);
    return started;
  });
  return { workspace, handlers };
}

async function startEach(workspace: Workspace, services: Services, ending: Ending): Promise<Partial<EngineHandlers>> {
  const started: Service<unknown>[] = [];
  const start = async (name: string, load: () => Promise<Service<unknown>>): Promise<void> => {
    await setImmediate(); // a window that asks meanwhile does not wait for all of them
    if (ending.begun) throw new Error(`${name} came when everything was ending`);
    const service = await load();
    const value = await service.start?.(workspace, ending);
    Object.defineProperty(workspace, name, { value });
    started.push(service);
  };
  // oxlint-disable-next-line no-await-in-loop -- one may use what the one before it started
  for (const [name, load] of Object.entries(services)) await start(name, load);
  return Object.assign({}, ...started.map(({ handlers }) => handlers?.(workspace)));
}
