import { z } from '@corvelane/protocol/util/schema';
import { inBackground, logged } from './connection/reads.ts';

const STORE = 'files';
/** How a file stands in the text of a form. */
const PLACE = /"keptFile":"([^"]+)"/g;

/** The files that a form was given. One that could not be kept is missing from them. */
export const PickedFiles = z.array(z.unknown()).transform((files) => files.filter((file) => file instanceof File));

export type KeptFiles = ReturnType<typeof keptFiles>;

/**
 * Files of this computer that somebody picked for a form and has not saved. The browser keeps a copy of each, since none
 * of them outlives the window by itself.
 */
export function keptFiles(storage: IDBFactory | undefined = globalThis.indexedDB) {
  const files = new Map<string, File>();
  const ids = new Map<File, string>();
  let opened: Promise<IDBDatabase> | undefined;

  async function inStore<Answer>(
    mode: IDBTransactionMode,
    ask: (store: IDBObjectStore) => IDBRequest<Answer>,
  ): Promise<Answer> {
    const database = await (opened ??= open(storage!));
    return answerOf(ask(database.transaction(STORE, mode).objectStore(STORE)));
  }

  function placeOf(file: File): { keptFile: string } {
    const id = ids.get(file) ?? crypto.randomUUID();
    if (!ids.has(file)) {
      ids.set(file, id);
      files.set(id, file);
      if (storage)
        inBackground(
          `Keeping ${file.name}`,
          inStore('readwrite', (store) => store.put(file, id)),
        );
    }
    return { keptFile: id };
  }

  return {
    toText: (form: unknown): string =>
      JSON.stringify(form, (_, value: unknown) => (value instanceof File ? placeOf(value) : value)),

    fromText: (text: string): unknown =>
      JSON.parse(text, (_, value: { keptFile?: string } | null) =>
        value?.keptFile === undefined ? value : (files.get(value.keptFile) ?? null),
      ),

    /** Fetches the files that these texts speak of. Without them the texts are still worth having. */
    async load(texts: readonly string[]): Promise<void> {
      const wanted = texts.flatMap(idsIn).filter((id) => !files.has(id));
      if (!storage) return;
      for (const id of wanted) {
        const file: unknown = await inStore('readonly', (store) => store.get(id)).catch(
          logged('A picked file is gone'),
        );
        if (!(file instanceof File)) continue;
        files.set(id, file);
        ids.set(file, id);
      }
    },

    /** Those of the old text that the new one has no more. */
    drop(old: string, text = ''): void {
      const kept = new Set(idsIn(text));
      for (const id of idsIn(old).filter((one) => !kept.has(one))) {
        const file = files.get(id);
        if (file) ids.delete(file);
        files.delete(id);
        if (storage)
          inBackground(
            'Dropping a picked file',
            inStore('readwrite', (store) => store.delete(id)),
          );
      }
    },
  };
}

const idsIn = (text: string): string[] => Array.from(text.matchAll(PLACE), ([, id]) => id!);

function open(storage: IDBFactory): Promise<IDBDatabase> {
  const request = storage.open('corvelane-picked-files', 1);
  request.onupgradeneeded = () => request.result.createObjectStore(STORE);
  return answerOf(request);
}

const answerOf = <Answer>(request: IDBRequest<Answer>): Promise<Answer> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
