import { effect, inject, Service, untracked } from '@angular/core';
import type { ConnectorListRow, MovableConnector } from '@corvelane/protocol';
import { AccountService } from '../../app/account/account-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { isWebAddress } from '../editor/links/addresses.ts';

/** What was signed in to on this device goes into the account of whoever signs in, and so serves their other devices. */
@Service()
export class SignInsForAccount {
  /** For whom this was done. */
  #userId: string | null = null;

  constructor() {
    const { user } = inject(AccountService);
    const engine = inject(EngineService);
    const bridge = inject(BRIDGE);
    effect(() => {
      const userId = user()?.id ?? null;
      const connectors = engine.connectors().flatMap(movable);
      if (userId === this.#userId || (userId && connectors.length === 0)) return;
      this.#userId = userId;
      if (!userId) return;
      const moving = untracked(() => bridge.connectorMoveToAccount(connectors));
      inBackground('Moving the sign-ins of connectors into the account', moving);
    });
  }
}

function movable({ connector }: ConnectorListRow): MovableConnector[] {
  if (!connector) return [];
  const { id, name, auth, url } = connector;
  if (auth === 'api-key') return [{ id, name, auth }];
  // The shell takes all of them or none.
  return (auth === 'oauth' || auth === 'own-app') && url && isWebAddress(url) ? [{ id, name, url, auth }] : [];
}
