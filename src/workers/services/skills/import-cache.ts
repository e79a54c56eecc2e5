import { discardImport, previewImport, type SkillImportPreview } from '@corvelane/core/skills/preview-import';
import { searchSkills } from '@corvelane/core/skills/search-skills';
import type { SkillSearchResult } from '@corvelane/protocol';
import { normalizeImportSource } from '@corvelane/storage';
import { PreviewCache } from '../preview-cache.ts';

interface SkillImportCache {
  /** Looks through a source. A folder on this computer may have changed, so it is looked through anew each time. */
  open(source: string): Promise<SkillImportPreview>;
  /** What the person is looking at. */
  held(source: string): Promise<SkillImportPreview>;
  /** For installing it; the preview is the caller's then. */
  take(source: string): Promise<SkillImportPreview>;
  search(query: string): Promise<SkillSearchResult[]>;
}

export function skillImportCache(ttlMs: number, directory: string): SkillImportCache {
  const previews = new PreviewCache<SkillImportPreview>(ttlMs, discardImport);
  const searches = new PreviewCache<SkillSearchResult[]>(ttlMs);
  const fetchPreview = async (source: string): Promise<SkillImportPreview> => {
    const preview = await previewImport(source);
    previews.put(preview.source, preview);
    return preview;
  };
  return {
    async open(source) {
      const kept = previews.peek(normalizeImportSource(source));
      return kept?.temp ? kept : fetchPreview(source);
    },
    held: async (source) => previews.peek(normalizeImportSource(source)) ?? fetchPreview(source),
    take: async (source) => previews.take(normalizeImportSource(source)) ?? previewImport(source),
    async search(typed) {
      const query = typed.trim();
      const kept = searches.peek(query);
      if (kept) return kept;
      const found = await searchSkills(directory, query);
      searches.put(query, found);
      return found;
    },
  };
}
