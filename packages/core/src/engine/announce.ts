import { isMachineryPath, type Actor, type FiredEvent } from '@corvelane/protocol';
import type { EngineState } from './state.ts';

/** Tells the windows to look at the tree again, at these paths or as a whole. */
export function treeChanged(engine: EngineState, paths: readonly string[] = []): void {
  const distinct = [...new Set(paths.filter(Boolean))];
  engine.events.emit(distinct.length ? { type: 'tree.changed', paths: distinct } : { type: 'tree.changed' });
}

export function pageChanged(engine: EngineState, path: string, origin: 'local' | 'external'): void {
  engine.events.emit({ type: 'page.changed', path, origin });
}

/** Raises what routines and tasks wait for. Machinery and the person's own folder are not what they watch. */
export function raisePageEvent(
  engine: EngineState,
  event: 'page.created' | 'page.changed' | 'page.moved' | 'page.deleted',
  path: string,
  actor?: Actor,
  tags?: readonly string[],
): void {
  if (isMachineryPath(path)) return;
  const fired: FiredEvent = { event, at: new Date().toISOString(), path };
  if (actor) fired.actor = actor;
  if (tags) fired.tags = [...tags];
  engine.events.emit({ type: 'workspace.event', event: fired });
}
