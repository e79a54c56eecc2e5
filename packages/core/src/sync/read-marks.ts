import { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { binding, type SyncState } from './state.ts';

type Marks = Readonly<Record<string, string>>;

/** The person read a page here, which their other devices are to know. */
export function markRead(sync: SyncState, path: string, at: string): void {
  const page = binding(sync) && sync.registry.live(path);
  if (page) sync.engine.events.emit({ type: 'read.marked', resourceId: page.id, at });
}

/** Takes what was read on other devices, by the pages' ids, and answers what was read here. */
export async function exchangeReadMarks(sync: SyncState, marks: Marks): Promise<{ changed: boolean; here: Marks }> {
  const { engine, registry } = sync;
  if (!binding(sync)) return { changed: false, here: {} };
  const read = Object.entries(marks).flatMap(([id, at]): [string, string][] => {
    const known = ResourceId.safeParse(id);
    const page = known.success ? registry.resource(known.data) : null;
    return page?.deletedAt === null ? [[page.path, at]] : [];
  });
  const changed = await engine.adoptOpened(Object.fromEntries(read));
  const here = engine.readPages().flatMap(({ path, at }): [string, string][] => {
    const page = registry.live(path);
    return page ? [[page.id, at]] : [];
  });
  return { changed, here: Object.fromEntries(here) };
}
