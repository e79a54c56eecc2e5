import { signal } from '@angular/core';
import type { EngineEvent } from '@corvelane/protocol';
import { oneAtATime, shownInOrder, turns } from './connection/reads.ts';

const REFRESH_MS = 100;

interface Reader<Row, Detail> {
  list: () => Promise<Row[]>;
  detail: (id: string) => Promise<Detail>;
  /** What hangs on the list, and is read after it. */
  afterList?: () => Promise<void>;
  concerns: (event: EngineEvent, rows: readonly Row[]) => boolean;
}

/** A list of which one item can be open. It reads itself again shortly after an event that touches it. */
export function listedItems<Row, Detail>(read: Reader<Row, Detail>) {
  const rows = signal<readonly Row[]>([]);
  const listFailed = signal(false);
  const openId = signal<string | null>(null);
  const loaded = signal<{ id: string; detail: Detail } | null>(null);
  const failedId = signal<string | null>(null);
  const detailTurn = turns();
  let scheduled = false;

  const refreshList = shownInOrder(
    () => read.list().catch(() => null),
    (items) => {
      if (items) rows.set(items);
      listFailed.set(!items); // The screen shows that the list may be old.
    },
  );

  async function refreshDetail(id: string): Promise<void> {
    const isNewest = detailTurn();
    try {
      const detail = await read.detail(id);
      if (!isNewest()) return;
      loaded.set({ id, detail });
      failedId.set(null);
    } catch {
      // What was read before stays: somebody may be writing in it. The screen tells whether it still holds.
      if (isNewest()) failedId.set(id);
    }
  }

  async function refresh(): Promise<void> {
    const id = openId();
    await Promise.all([refreshList().then(read.afterList), id === null ? null : refreshDetail(id)]);
  }

  // Where reading takes longer than the next change, an answer would otherwise never be the newest.
  const keepUp = oneAtATime('Reading a changed list', refresh);

  return {
    rows: rows.asReadonly(),
    listFailed: listFailed.asReadonly(),
    refreshList,
    refreshDetail,
    /** The list, and the open item. */
    refresh,
    open: async (id: string | null): Promise<void> => {
      if (id === openId()) return;
      openId.set(id);
      loaded.set(null);
      failedId.set(null);
      detailTurn();
      if (id !== null) await refreshDetail(id);
    },
    detailOf: (id: string): Detail | null => {
      const item = loaded();
      return item?.id === id ? item.detail : null;
    },
    failedFor: (id: string): boolean => failedId() === id,
    /** The events of a burst are served by one read. */
    onEvent: (event: EngineEvent): void => {
      if (scheduled || !read.concerns(event, rows())) return;
      scheduled = true;
      setTimeout(() => {
        scheduled = false;
        keepUp();
      }, REFRESH_MS);
    },
  };
}

/** Whether files that fulfil a condition changed, as far as the event tells. */
export function touches(event: EngineEvent, isMeant: (path: string) => boolean): boolean {
  if (event.type === 'page.changed') return isMeant(event.path);
  return event.type === 'tree.changed' && (event.paths?.some(isMeant) ?? true);
}
