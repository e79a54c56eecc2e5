import { TestBed } from '@angular/core/testing';
import { BRIDGE } from '../bridge.ts';
import { EngineService } from './engine-service.ts';

test('every part of the window shares one engine', async () => {
  TestBed.configureTestingModule({
    providers: [{ provide: BRIDGE, useValue: { onConnectorConnectionChanged: () => () => {} } }],
  });
  const engine = TestBed.inject(EngineService);
  expect(TestBed.inject(EngineService)).toBe(engine);
  await expect(engine.search('plan')).rejects.toThrow('The workspace engine did not start.');
});
