import type { CatalogEntry, SetupStep } from './catalog-entry.ts';
import { COMING_SERVICES } from './coming-services.ts';
import { KEY_SERVICES } from './key-services.ts';
import { OWN_APP_SERVICES } from './own-app-services.ts';
import { SIGN_IN_SERVICES } from './sign-in-services.ts';

/** The services that the application knows how to connect, in the order in which each category shows them. */
export const CONNECTOR_CATALOG: readonly CatalogEntry[] = [
  ...SIGN_IN_SERVICES,
  ...OWN_APP_SERVICES,
  ...KEY_SERVICES,
  ...COMING_SERVICES,
];

/** The entry that a connector was created from, by its `catalog`. */
export const catalogEntry = (id: string | undefined): CatalogEntry | undefined =>
  CONNECTOR_CATALOG.find((entry) => entry.id === id);

export const catalogSetupSteps = ({ setup }: CatalogEntry, redirectUrl: string): readonly SetupStep[] =>
  typeof setup === 'function' ? setup(redirectUrl) : setup;

/** Why a server that the person adds cannot have this name, or null. */
export function builtInConnectorNameProblem(name: string): string | null {
  const wanted = name.trim().toLowerCase();
  const taken = CONNECTOR_CATALOG.find((entry) => entry.name.toLowerCase() === wanted);
  return taken
    ? `"${taken.name}" is a built-in connector. Set it up from the Connectors tab, or pick another name.`
    : null;
}
