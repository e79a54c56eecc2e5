/*
 * Drives `openBridge` over a wire of plain functions and checks what arrives there. The setup
 * catches the offered object in `bridge`. Methods called on it end in the `ask` mock, whose
 * recorded arguments are compared; subscriptions end in `heard`, from which a test plays the shell
 * by calling the listeners itself.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Bridge } from '@corvelane/shared/bridge';
import { openBridge, type PageWire } from './page-bridge.ts';

const heard = new Map<string, Set<(value: unknown, ports: readonly MessagePort[]) => void>>();
const ask = vi.fn<PageWire['ask']>(async () => 'answer');
let bridge: Bridge;
beforeEach(() => {
  ask.mockClear();
  openBridge({
    ask,
    say: () => {},
    on(channel, hear) {
      // Listeners are told apart by identity, so the returned function takes away the one it was
      // made for and leaves the channel's others.
      heard.set(channel, (heard.get(channel) ?? new Set()).add(hear));
      return () => void heard.get(channel)?.delete(hear);
    },
    offer: (_, object) => void (bridge = object as Bridge),
    diskPath: () => '/disk/path',
  });
});

test('methods pass their arguments on, some of them as one record of those given', async () => {
  expect(await bridge.pickFolder('Title', 'Button')).toBe('answer');
  await bridge.cloud.createWorkspace('Notes');
  // The null is left out of the record altogether, while the `false` further down is kept: null
  // and undefined alone count as not given.
  await bridge.connectorInstallBundle(null, 'a.mcpb');
  await bridge.connectorConsent('cnx_a', 'node', [], {});
  await bridge.setPluginDisabled('p', false);
  expect(ask.mock.calls).toEqual([
    ['pick-folder', 'Title', 'Button'],
    ['cloud.createWorkspace', 'Notes'],
    ['connector.installBundle', { filePath: 'a.mcpb' }],
    ['connector.consent', { id: 'cnx_a', command: 'node', args: [], env: {} }],
    ['plugin.setDisabled', { pluginId: 'p', disabled: false }],
  ]);
  expect(bridge.pathForFile({} as File)).toBe('/disk/path');
});

test('a subscription ends alone', () => {
  const [one, other] = [vi.fn(), vi.fn()];
  const stop = bridge.onUpdateState(one);
  bridge.onUpdateState(other);
  stop();
  for (const hear of heard.get('updates.stateChanged') ?? []) hear({ status: 'idle' }, []);
  expect(one).not.toHaveBeenCalled();
  expect(other).toHaveBeenCalledWith({ status: 'idle' });
});
