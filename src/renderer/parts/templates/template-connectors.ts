import type { TemplateIndexEntry } from '@corvelane/protocol';
import type { CatalogLogo } from '../connectors/catalog/catalog-entry.ts';
import { catalogEntry } from '../connectors/catalog/connector-catalog.ts';

interface TemplateConnector {
  id: string;
  name: string;
  logo: CatalogLogo | undefined;
}

/** A connector that a template names; one that the catalogue does not know goes by its id. */
export function catalogConnector(id: string): TemplateConnector {
  const known = catalogEntry(id);
  return { id, name: known?.name ?? id, logo: known?.logo };
}

/** Whether a template has to do with a text, which is trimmed and in small letters. */
function templateMatches({ name, summary, tags, needs }: TemplateIndexEntry, query: string): boolean {
  const texts = [name, summary, ...tags, ...needs, ...needs.map((id) => catalogConnector(id).name)];
  return texts.some((text) => text.toLowerCase().includes(query));
}

export function searchTemplates(entries: readonly TemplateIndexEntry[], query: string): TemplateIndexEntry[] {
  const wanted = query.trim().toLowerCase();
  return entries.filter((entry) => templateMatches(entry, wanted));
}
