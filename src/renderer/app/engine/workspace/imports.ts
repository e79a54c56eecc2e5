import { signal } from '@angular/core';
import type { EngineClient, ImportKind } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';

interface ImportProgress {
  done: number;
  total: number;
  path: string;
}

/** Brings a whole folder or an export of another program into the workspace. */
export function imports(client: EngineClient, refreshTree: () => Promise<void>) {
  const importProgress = signal<ImportProgress | null>(null);

  async function run(path: string, kind: ImportKind, destination: string, dryRun: boolean) {
    const answer = await client['import.run']({
      path,
      kind,
      destination: destination || undefined,
      dryRun: dryRun || undefined,
    });
    if (!dryRun) await refreshTree();
    return answer;
  }

  const detectImport = async (path: string): Promise<ImportKind> => (await client['import.detect']({ path })).kind;

  return {
    offers: {
      importProgress: importProgress.asReadonly(),
      detectImport,
      /** What an import of a folder would bring. */
      findNotes: async (path: string) => {
        const kind = await detectImport(path);
        const { pages } = await run(path, kind, '', true);
        return { kind, pages };
      },
      cancelImport: async (): Promise<void> => {
        await client['import.cancel']({});
      },
      runImport: async (path: string, kind: ImportKind, destination = '', dryRun = false) => {
        // Shown at once: the first progress may take a while to arrive.
        if (!dryRun) importProgress.set({ done: 0, total: 0, path: '' });
        try {
          return await run(path, kind, destination, dryRun);
        } finally {
          importProgress.set(null);
        }
      },
    },
    hears: { 'import.progress': ({ done, total, path }) => importProgress.set({ done, total, path }) },
  } satisfies Concern<object>;
}
