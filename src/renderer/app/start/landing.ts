import type { Injector } from '@angular/core';
import { EngineService } from '../engine/engine-service.ts';
import type { Engine } from '../engine/engine.ts';
import { FirstRunWatch } from '../monitoring/first-run-watch.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';

/** Where the first start leaves the person. */
export interface Landing {
  readonly open: { kind: 'page'; path: string } | { kind: 'template'; id: string } | null;
  /** The conversation in which an agent of the chosen template has begun to work. */
  readonly firstRun: { threadId: string; agent: string } | null;
}

export async function showLanding({ open, firstRun }: Landing, injector: Injector): Promise<void> {
  const ui = injector.get(UiStateService);
  if (open?.kind === 'page') await ui.open(open.path, { replaceUrl: true });
  else if (open) await ui.goTemplate(open.id);
  if (!firstRun) return;
  const { threadId, agent } = firstRun;
  injector.get(FirstRunWatch).watch(threadId);
  const agentId = await firstRunAgentId(injector.get(EngineService), threadId, agent);
  if (agentId !== null) await ui.openThreadChat(threadId, agentId);
}

/** A template names its agent; where another one had that name, the conversation's run tells which it became. */
export async function firstRunAgentId(
  engine: Pick<Engine, 'refreshPersonas' | 'personas' | 'allRuns'>,
  threadId: string,
  name: string,
): Promise<string | null> {
  await engine.refreshPersonas();
  const named = engine.personas().find((persona) => persona.name === name);
  if (named) return named.id;
  const runs = await engine.allRuns();
  return runs.find((run) => run.threadId === threadId)?.agentId ?? null;
}
