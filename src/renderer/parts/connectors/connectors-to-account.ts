import { effect, inject, Service, untracked } from '@angular/core';
import type { ConnectorListRow, MovableConnector } from '@corvelane/protocol';
import { AccountService } from '../../app/account/account-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';

/** Hands the keys and sign-ins that were made here before to the account of whoever signs in, for their other devices. */
@Service()
export class ConnectorsToAccountMover {
  #movedFor: string | null = null;

  constructor() {
    const { user } = inject(AccountService);
    const engine = inject(EngineService);
    const bridge = inject(BRIDGE);
    effect(() => {
      const id = user()?.id ?? null;
      const connectors = engine.connectors().flatMap(movable);
      if (id === null) this.#movedFor = null;
      if (id === null || connectors.length === 0 || this.#movedFor === id) return;
      this.#movedFor = id;
      untracked(() => inBackground('Handing sign-ins to the account', bridge.connectorMoveToAccount(connectors)));
    });
  }
}

/** Nothing for a connector that needs no sign-in, or whose server is not known. */
function movable({ connector }: ConnectorListRow): MovableConnector[] {
  if (!connector) return [];
  const { id, name, auth } = connector;
  if (auth === 'api-key') return [{ id, name, auth }];
  const url = 'url' in connector ? connector.url : undefined;
  return (auth === 'oauth' || auth === 'own-app') && url ? [{ id, name, url, auth }] : [];
}
