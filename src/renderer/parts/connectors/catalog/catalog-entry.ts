import type { Connector } from '@corvelane/protocol';

/** In the order in which they are shown. */
export const CONNECTOR_CATEGORIES = [
  'Docs & files',
  'Communication',
  'Project & tasks',
  'CRM & sales',
  'Marketing & social',
  'Finance & HR',
  'Data & analytics',
  'Dev tools',
  'Automation',
] as const;
type ConnectorCategory = (typeof CONNECTOR_CATEGORIES)[number];

/** A service that the application knows how to connect. What is secret stands in it as "${NAME}" only. */
export interface CatalogEntry extends Pick<
  Connector,
  'transport' | 'url' | 'auth' | 'secrets' | 'headers' | 'command' | 'args' | 'env' | 'signIn'
> {
  /** Connectors' pages and templates hold it, so it never changes. */
  readonly id: string;
  readonly name: string;
  readonly category: ConnectorCategory;
  readonly blurb: string;
  readonly logo: CatalogLogo;
  /** What the person does to connect. Some services ask for the address that they send the person back to. */
  readonly setup: readonly SetupStep[] | ((redirectUrl: string) => readonly SetupStep[]);
  /** What is coming soon is shown, but cannot be added yet. */
  readonly status: 'ready' | 'soon';
  readonly capabilities: readonly ['tools'];
  /** An endpoint of the service that changes nothing. */
  readonly readOnlyUrl?: string;
  /** Where the service describes its endpoint. */
  readonly sourceUrl?: string;
}

export interface CatalogLogo {
  /** A drawing of `BRAND_LOGOS`. */
  readonly iconify?: string;
  /** An image that comes with the window, relative to its root. */
  readonly asset?: string;
  /** The brand's colour, six hexadecimal digits. */
  readonly hex?: string;
}

export interface SetupStep {
  readonly title: string;
  readonly body: string;
  /** A page of the service, to open in the browser. */
  readonly href?: string;
  /** Text to copy with one click. */
  readonly copy?: string;
  readonly action?: { readonly label: string; readonly href: string };
  readonly callout?: { readonly tone: 'info' | 'warning'; readonly body: string };
  /** Another way to the same end, folded. */
  readonly fallback?: { readonly summary: string; readonly body: string; readonly copy: string };
}
