import type { PluginEditorLease } from '@corvelane/protocol';
import { turns } from '../../../app/engine/connection/reads.ts';
import type { Engine } from '../../../app/engine/engine.ts';

/** On which page the engine lets plugins work: the one that the person is writing on. */
export function editorLeases(engine: Pick<Engine, 'requestPluginEditorLease'>, plugins: () => readonly string[]) {
  const begin = turns();
  /** The pages as the engine names them, by plugin. */
  const held = new Map<string, string>();
  let current: string | null = null;
  /** The current page as the engine names it; null if it is none for plugins, undefined until the engine has said so. */
  let canonical: string | null | undefined;
  let isAsking = false;

  async function request(page: string): Promise<void> {
    const isNewest = begin();
    isAsking = true;
    try {
      const answer = await engine.requestPluginEditorLease(page);
      if (isNewest()) canonical = answer;
    } catch (error) {
      if (isNewest()) canonical = undefined;
      console.warn('[plugins] no editor lease could be issued for this page', error);
    } finally {
      if (isNewest()) isAsking = false;
    }
  }
  /** Asks for what is missing. */
  function renew(): void {
    if (current === null || canonical === null || isAsking) return;
    if (plugins().some((pluginId) => canonical === undefined || held.get(pluginId) !== canonical))
      void request(current);
  }

  return {
    renew,
    setCurrentPage: (page: string | null): void => {
      if (page === current) return;
      begin(); // an answer on its way is for another page
      [current, canonical, isAsking] = [page, undefined, false];
      held.clear();
      renew();
    },
    holds: (pluginId: string, page: string): boolean =>
      page === current && typeof canonical === 'string' && held.get(pluginId) === canonical,
    take: (pluginId: string, lease: PluginEditorLease | null): void => {
      if (lease) held.set(pluginId, lease.page);
      else held.delete(pluginId);
    },
  };
}
