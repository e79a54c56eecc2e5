import { localClient } from '@corvelane/agents/orchestrator/engine-client';
import { engineHandlers } from '@corvelane/core/handlers/engine-handlers';
import type { EngineHandlers } from '@corvelane/protocol';
import type { Ending } from '@corvelane/shared/ending';
import type { OpenedFolder, Service, Services, Workspace } from './workspace.ts';

export interface ServedWorkspace {
  readonly workspace: Workspace;
  /** What the services answer, beside the engine itself. */
  readonly handlers: Partial<EngineHandlers>;
}

/** Starts the services in the order of their list. */
export async function startServices(
  folder: Omit<OpenedFolder, 'client'>,
  services: Services,
  ending: Ending,
): Promise<ServedWorkspace> {
  const { engine, person } = folder;
  const answers = engineHandlers(engine);
  const client = localClient({ handlers: answers, memories: engine.memories }, () => person, {
    cloudWorkspaceId: () => workspace.cloud.binding()?.workspaceId ?? null,
  });
  const workspace = { ...folder, client } as Workspace;

  const listed: [name: string, service: Service<unknown>][] = Object.entries(services);
  for (const [name] of listed) {
    Object.defineProperty(workspace, name, {
      configurable: true,
      get: () => {
        throw new Error(`"${name}" has not started; it stands later in the list of services`);
      },
    });
  }
  for (const [name, service] of listed) {
    // oxlint-disable-next-line no-await-in-loop -- one may use what the one before it started
    const value = await service.start?.(workspace, ending);
    Object.defineProperty(workspace, name, { value });
  }
  const handlers: Partial<EngineHandlers> = {};
  for (const [, service] of listed) Object.assign(handlers, service.handlers?.(workspace));
  // The client looks its answers up at each call, so from now on it has these as well.
  Object.assign(answers, handlers);
  return { workspace, handlers };
}
