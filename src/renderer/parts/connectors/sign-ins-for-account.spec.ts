import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { AccountService } from '../../app/account/account-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { SignInsForAccount } from './sign-ins-for-account.ts';

const row = (id: string, auth: string, url?: string) => ({ connector: { id, name: id, auth, url } });

test('whoever signs in takes the sign-ins made here along, once', () => {
  const user = signal<{ id: string } | null>({ id: 'ada' });
  const connectors = signal<object[]>([]);
  const connectorMoveToAccount = vi.fn(async (_connectors: object[]) => undefined);
  TestBed.configureTestingModule({
    providers: [
      { provide: AccountService, useValue: { user } },
      { provide: EngineService, useValue: { connectors } },
      { provide: BRIDGE, useValue: { connectorMoveToAccount } },
    ],
  });
  TestBed.inject(SignInsForAccount);
  const moved = (): string[][] => {
    TestBed.tick();
    return connectorMoveToAccount.mock.calls.map(([all]) => all.map((one) => String(Reflect.get(one, 'id'))));
  };
  expect(moved()).toEqual([]);
  const odd = [row('con_open', 'none'), row('con_local', 'oauth'), row('con_typo', 'oauth', 'example.org/mcp'), {}];
  connectors.set([row('con_key', 'api-key'), row('con_web', 'oauth', 'https://example.org/mcp'), ...odd]);
  expect(moved()).toEqual([['con_key', 'con_web']]);
  connectors.set([row('con_key', 'api-key')]);
  expect(moved()).toHaveLength(1);
  user.set(null);
  expect(moved()).toHaveLength(1);
  user.set({ id: 'ada' });
  expect(moved()).toHaveLength(2);
});
