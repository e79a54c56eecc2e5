/*
 * Builds the switches that settle which device runs which work, and connects them to the cloud and
 * the windows. News about holds, a reachable cloud or an answer while something is unsent leads to
 * a reconcile, and whatever the switches report goes out as engine events.
 */
import { holdServer } from '@corvelane/orchestration/switches/holds/hold-server';
import type { HoldServices } from '@corvelane/orchestration/switches/holds/state';
import { SharedSwitches } from '@corvelane/orchestration/switches/shared-switches';
import type { EngineEvent } from '@corvelane/protocol';
import type { Ending } from '@corvelane/shared/ending';
import type { Workspace } from '../../workspace/workspace.ts';
import { cloudScope } from '../cloud/scope.ts';

/** Which work runs on this device, as agreed with the others that follow the same workspace. */
export function sharedSwitches(
  workspace: Workspace,
  ending: Ending,
  file: HoldServices['file'],
  tookOver: HoldServices['tookOver'],
): SharedSwitches {
  const { cloud, engine, secrets } = workspace;
  const server = holdServer(cloudScope(workspace));
  const switches = new SharedSwitches({
    file,
    binding: () => cloud.binding(),
    // Asked at each use, so that without a session there is no server to settle with, and a later
    // session needs no new switches.
    server: () => (cloud.session ? server : null),
    deviceName: () => secrets.current.deviceName,
    stored: { read: () => cloud.registry.lastHolds(), write: (holds) => cloud.registry.holdsRead(holds) },
    tookOver,
  });
  // The particular event goes out first and switches.changed always follows. Called with nothing,
  // it sends only the latter.
  const tell = (...events: EngineEvent[]): void => {
    for (const event of [...events, { type: 'switches.changed' } as const]) engine.events.emit(event);
  };
  switches.changed.on(() => tell());
  switches.overtaken.on(() => tell({ type: 'hold.overtaken' }));
  switches.refused.on(({ code }) =>
    tell({ type: 'hold.refused', code, message: 'This could not be changed on the server.' }),
  );

  // Nobody waits for the outcome: a failure is logged, and the next cloud event tries again.
  const reconcile = (): void => {
    switches.reconcile().catch((error: unknown) => console.error('which device runs what could not be settled', error));
  };
  const stops = [
    cloud.changed.holds.on(reconcile),
    cloud.reachable.on(reconcile),
    cloud.answered.on(() => switches.hasUnsent && reconcile()),
    cloud.leaving.on((binding) => switches.leave(binding)),
  ];
  ending.add('the switches of shared work', () => {
    for (const stop of stops) stop();
  });
  // The first round starts at once, but the switches are returned before it has settled.
  reconcile();
  return switches;
}
