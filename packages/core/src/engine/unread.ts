import { isMachineryPath, isPagePath, type UnreadPage } from '@corvelane/protocol';
import type { EngineState } from './state.ts';

/** Notes that the person opened a page; answers the agent's change that they had not seen. */
export async function markOpened(engine: EngineState, path: string): Promise<UnreadPage | null> {
  if (isMachineryPath(path)) return null;
  const [cleared = null] = unread(engine, path);
  const now = new Date().toISOString();
  // Another device's clock may run ahead, and the mark has to cover its write.
  engine.opened.mark(path, cleared && Date.parse(cleared.at) > Date.parse(now) ? cleared.at : now);
  return cleared;
}

/** Takes another device's marks, each where it is the later one. */
export async function adoptOpened(engine: EngineState, marks: Readonly<Record<string, string>>): Promise<boolean> {
  const here = engine.opened.all();
  const later = Object.entries(marks).filter(([path, at]) => {
    const mark = here[path];
    return mark === undefined || Date.parse(mark) < Date.parse(at);
  });
  if (later.length) engine.opened.markAll(Object.fromEntries(later));
  return later.length > 0;
}

interface AgentWritten extends UnreadPage {
  openedAt: string | undefined;
}

/** Derived at every ask, so that it never goes stale behind the change that settled it. */
function agentWritten(engine: EngineState, path?: string): AgentWritten[] {
  const opened = engine.opened.all();
  return engine.checkpoints
    .agentWrites(path)
    .filter(
      ({ pagePath }) =>
        isPagePath(pagePath) && !isMachineryPath(pagePath) && engine.index.knownMtime(pagePath) !== null,
    )
    .map(({ pagePath, actor, endedAt }) => ({
      path: pagePath,
      by: actor,
      at: endedAt,
      openedAt: opened[pagePath],
    }));
}

const isRead = ({ openedAt, at }: AgentWritten): boolean =>
  openedAt !== undefined && Date.parse(openedAt) >= Date.parse(at);

export const unread = (engine: EngineState, path?: string): UnreadPage[] =>
  agentWritten(engine, path)
    .filter((written) => !isRead(written))
    .map(({ path: page, by, at }) => ({ path: page, by, at }));

export const readPages = (engine: EngineState): { path: string; at: string }[] =>
  agentWritten(engine)
    .filter(isRead)
    .map(({ path, at }) => ({ path, at }));
