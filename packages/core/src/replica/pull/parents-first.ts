import type { ManifestEntry } from '@corvelane/protocol/model/cloud/cloud-feed';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';

/** Each folder before what it holds. What no folder leads to is left out. */
export function parentsFirst(entries: readonly ManifestEntry[]): ManifestEntry[] {
  const listed = new Set(entries.map(({ id }) => id));
  const inside = Map.groupBy(entries, ({ parentId }) => (parentId !== null && listed.has(parentId) ? parentId : null));
  const ordered: ManifestEntry[] = [];
  const visit = (folder: ResourceId | null): void => {
    for (const entry of inside.get(folder) ?? []) {
      ordered.push(entry);
      visit(entry.id);
    }
  };
  visit(null);
  return ordered;
}
