// What the person keeps for connectors on this device, and how it gets into a connector's definition and nowhere else.
import type { Connector } from '@corvelane/protocol';

/** Read anew at each use: the person may sign in, sign out or withdraw a consent at any time. */
export interface ConnectorSecrets {
  get(connectorId: string, name: string): string | undefined;
  accessToken(connectorId: string): string | undefined;
  /** The server, as `connectorOrigin` has it, that secrets and sign-in were given for. */
  origin(connectorId: string): string | undefined;
  /** Whether the sign-in through the server's own tools was completed here. */
  signedIn(connectorId: string): boolean;
  /** Whether the person allowed this connector to start this very program. */
  consented(connectorId: string, commandHash: string): boolean;
}

const PLACEHOLDER = /\$\{([\w-]+)\}/g;
/** Shorter texts are in every other word, and no secret worth the name. */
const SHORTEST = 4;
const LIKE_A_KEY = /(?=[^/?&=#]*\d)[^/?&=#]{8,}/g;

/** Of an address that is a secret, what a server may quote alone. Its common words must stay readable in answers. */
function keysInAddress(secret: string): string[] {
  const { pathname = '', search = '', password } = URL.parse(secret) ?? {};
  return [...(`${pathname}${search}`.match(LIKE_A_KEY) ?? []), ...(password ? [password] : [])];
}

/** Puts secrets in place of their names, and takes them out again of whatever comes back. */
export class FilledSecrets {
  readonly #read: (name: string) => string | undefined;
  readonly #shown = new Map<string, string>();

  constructor(read: (name: string) => string | undefined) {
    this.#read = read;
  }

  /** Whether anything secret was put anywhere. */
  get any(): boolean {
    return this.#shown.size > 0;
  }

  /** Null when one of the secrets is missing. Where only some names stand for secrets, the others are left alone. */
  fill(text: string, only?: readonly string[]): string | null {
    let missing = false;
    const filled = text.replace(PLACEHOLDER, (placeholder, name: string) => {
      if (only && !only.includes(name)) return placeholder;
      const secret = this.#read(name);
      if (secret === undefined) missing = true;
      return secret === undefined ? '' : this.use(secret, placeholder);
    });
    return missing ? null : filled;
  }

  /** Without the entries that lack a secret. */
  fillAll(texts: Readonly<Record<string, string>> = {}): Record<string, string> {
    return Object.fromEntries(
      Object.entries(texts).flatMap(([key, text]) => {
        const filled = this.fill(text);
        return filled === null ? [] : [[key, filled]];
      }),
    );
  }

  use(secret: string, shownAs: string): string {
    for (const part of [secret, ...keysInAddress(secret)]) this.#shown.set(part, shownAs);
    return secret;
  }

  hide(text: string): string {
    // The longest first: one secret may hold another.
    const secrets = [...this.#shown].toSorted(([a], [b]) => b.length - a.length);
    return secrets.reduce((shown, [secret, shownAs]) => {
      if (secret.length < SHORTEST) return shown;
      return shown.replaceAll(secret, shownAs).replaceAll(encodeURIComponent(secret), shownAs);
    }, text);
  }

  /** The same for all texts in a value as JSON has it. */
  hideIn<T>(value: T): T {
    if (!this.any) return value;
    if (typeof value === 'string') return this.hide(value) as T;
    if (Array.isArray(value)) return value.map((item) => this.hideIn(item)) as T;
    if (typeof value !== 'object' || value === null) return value;
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, this.hideIn(item)])) as T;
  }
}

/** Changes whenever the connector would connect with other credentials. */
export function credentialsOf(connector: Connector, secrets: ConnectorSecrets): string {
  const { id, url, headers, env } = connector;
  const names = JSON.stringify([url, headers, env]).matchAll(PLACEHOLDER);
  const held = [...names].map(([, name = '']) => secrets.get(id, name));
  return JSON.stringify([secrets.accessToken(id), secrets.origin(id), held]);
}
