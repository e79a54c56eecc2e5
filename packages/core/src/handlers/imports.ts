import type { EngineHandlers } from '@corvelane/protocol';
import type { Engine } from '../engine/engine.ts';

const importer = () => import('../intake/import-workspace.ts');

/** Imports of one connection: its "cancel" stops only what it started itself. */
export function importHandlers(engine: Engine) {
  let latest = { isCancelled: false };
  return {
    'import.detect': async ({ path }) => ({ kind: await (await importer()).detectImportKind(path) }),
    'import.run': async ({ path, kind, destination, dryRun }) => {
      const run = { isCancelled: false };
      if (!dryRun) latest = run; // a preview may come at any time, and leaves the import its own
      const { importWorkspace } = await importer();
      const {
        pages,
        assets,
        skipped,
        errors,
        cancelled: stopped,
        total,
      } = await importWorkspace(
        engine,
        { kind, path, ...(destination !== undefined && { destination }) },
        {
          shouldCancel: () => run.isCancelled,
          // A preview must not make the windows show an import under way.
          ...(dryRun
            ? { dryRun }
            : {
                onProgress: (done: number, of: number, item: string) =>
                  engine.events.emit({ type: 'import.progress', done, total: of, path: item }),
              }),
        },
      );
      return { pages, assets, skipped, errors, cancelled: stopped, total };
    },
    'import.cancel': () => {
      latest.isCancelled = true;
      return {};
    },
  } satisfies Partial<EngineHandlers>;
}
