import { LUCIDE_NAMES } from '../../generated/lucide-names.ts';

let names: ReadonlySet<string> | undefined;
let catalog: Promise<Readonly<Record<string, string>>> | undefined;

/** Whether the name is the export name of a Lucide icon, such as "lucideFileText". */
export const isLucideIcon = (name: string): boolean => (names ??= new Set(LUCIDE_NAMES.split(' '))).has(name);

/** The drawings of the whole Lucide set, fetched once; after a failure the next call tries again. */
export const loadIconCatalog = (): Promise<Readonly<Record<string, string>>> =>
  (catalog ??= fetchCatalog().catch((error: unknown) => {
    catalog = undefined;
    throw error;
  }));

async function fetchCatalog(): Promise<Readonly<Record<string, string>>> {
  const response = await fetch(new URL('assets/lucide/catalog.json', document.baseURI));
  if (!response.ok) throw new Error(`The icon catalog answered ${response.status}.`);
  return (await response.json()) as Record<string, string>;
}
