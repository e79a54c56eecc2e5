import type { PackagePreview } from '@corvelane/core/plugins/import/preview-packages';
import { closeSource } from '@corvelane/storage';
import { IMPORT_PREVIEW_TTL_MS, PreviewCache } from './preview-cache.ts';

interface Kind<Entry> {
  readonly look: (source: string) => Promise<PackagePreview<Entry>>;
  readonly nothingFound: string;
  /** Answers the names of those installed. */
  readonly install: (preview: PackagePreview<Entry>, chosen: readonly string[]) => Promise<string[]>;
  readonly record: (name: string, source: string) => Promise<void>;
}

/** How plugins and themes come into a workspace: the person looks at a source, then chooses from it, once. */
export function packageImports<Entry>({ look, nothingFound, install, record }: Kind<Entry>) {
  const waiting = new Map<string, PackagePreview<Entry>>();
  const latest = new PreviewCache<PackagePreview<Entry>>(IMPORT_PREVIEW_TTL_MS, async (preview) => {
    waiting.delete(preview.id);
    await closeSource(preview);
  });
  return {
    async preview(source: string): Promise<{ id: string; entries: Entry[]; error?: string }> {
      const preview = await look(source);
      waiting.set(preview.id, preview);
      latest.put(preview.source, preview);
      const { id, packages } = preview;
      const entries = packages.map(({ entry }) => entry);
      return entries.length > 0 ? { id, entries } : { id, entries, error: nothingFound };
    },
    async install(id: string, chosen: readonly string[]): Promise<{ count: number }> {
      const preview = waiting.get(id);
      if (!preview) return { count: 0 };
      // Nobody else may take it, or clear its files away, from now on.
      waiting.delete(id);
      if (latest.peek(preview.source) === preview) latest.take(preview.source);
      try {
        const installed = await install(preview, chosen);
        // oxlint-disable-next-line no-await-in-loop -- they are entries of one file
        for (const name of installed) await record(name, preview.source);
        return { count: installed.length };
      } finally {
        await closeSource(preview);
      }
    },
  };
}
