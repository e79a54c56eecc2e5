import type { InitMessage, WorkerSecrets } from '@corvelane/shared/engine-messages';
import { NO_SECRETS } from '@corvelane/shared/no-secrets';
import { Emitter } from '@corvelane/protocol/util/emitter';

/** Shorter texts are in every other word, and no secret worth the name. */
const SHORTEST = 4;

/** The person's keys, sign-ins and consents as the shell last sent them. Whoever needs one reads it here, each time. */
export class Secrets {
  /** Names the connectors whose credentials are other ones now. */
  readonly changed = new Emitter<{ connectorIds: readonly string[] }>();
  readonly #everHeld = new Set<string>();
  #current = NO_SECRETS;

  get current(): Readonly<WorkerSecrets> {
    return this.#current;
  }

  replace(next: WorkerSecrets & Pick<InitMessage, 'approvalSecret'>): void {
    const connectorIds = changedConnectorIds(this.#current, next);
    this.#current = next;
    for (const secret of [...secretsIn(next), next.approvalSecret ?? '']) {
      if (secret.length >= SHORTEST) this.#everHeld.add(secret);
    }
    this.changed.emit({ connectorIds });
  }

  /** The text as it may be shown to others. */
  hide(text: string): string {
    // The longest first: one secret may hold another.
    const secrets = Array.from(this.#everHeld).toSorted((a, b) => b.length - a.length);
    return secrets.reduce((shown, secret) => shown.replaceAll(secret, '<secret>'), text);
  }
}

const secretsIn = (held: WorkerSecrets): string[] => [
  ...[held.providerKeys, held.connectorSecrets, held.connectorTokens, held.pluginSettings].flatMap(Object.values),
  held.cloudSession?.cookie ?? '',
];

type Credentials = Pick<WorkerSecrets, 'connectorSecrets' | 'connectorTokens'>;

function changedConnectorIds(before: Credentials, now: Credentials): string[] {
  const ids = [
    ...changedKeys(before.connectorSecrets, now.connectorSecrets).map((key) => key.split(':', 1)[0]!),
    ...changedKeys(before.connectorTokens, now.connectorTokens),
  ];
  return [...new Set(ids)];
}

const changedKeys = (before: Record<string, string>, now: Record<string, string>): string[] =>
  Object.keys({ ...before, ...now }).filter((key) => before[key] !== now[key]);
