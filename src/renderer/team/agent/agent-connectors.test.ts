import type { ConnectorListRow } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { agentConnectorRows } from './agent-connectors.ts';

const row = (id: string, tools: object[] = []) =>
  ({ connector: { id, name: id, auth: 'oauth', tools }, path: `${id}.md` }) as unknown as ConnectorListRow;

test('an agent’s connectors are those connected here and those that it holds', () => {
  const rows = [row('mail', [{ name: 'list', readOnly: true }]), row('shop'), row('post'), row('far')];
  const connections = {
    mail: { connected: true, expired: false, identity: 'mara@acme.example' },
    shop: { connected: true, expired: false },
    post: { connected: false, expired: true },
  } as unknown as Parameters<typeof agentConnectorRows>[1];
  const granted = { post: 'change', gone: 'read' } as const;
  const shown = agentConnectorRows(rows, connections, granted);
  expect(shown.map(({ id, mode, hasWrites, status }) => [id, mode, hasWrites, status])).toEqual([
    ['mail', undefined, false, 'Connected as mara@acme.example'],
    ['shop', undefined, true, 'Connected'],
    ['post', 'change', true, 'Needs reconnecting. The sign-in expired.'],
    ['gone', 'read', false, 'Removed'],
  ]);
  expect(agentConnectorRows(rows, {}, { far: 'read' })[0]?.status).toBe(
    'Not connected on this computer. Connect it in Integrations',
  );
});
