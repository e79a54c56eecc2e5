import { TestBed } from '@angular/core/testing';
import type { Connector, ConnectorToolRow } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { ConnectorTestService } from '../../parts/connectors/connector-test-service.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { ToolPermissionsComponent } from './tool-permissions.ts';

/** The connector's page. */
let stored: ConnectorToolRow[];
let problem: Error | null;

const connector = (more: Partial<Connector> = {}) =>
  ({ id: 'cnx_a', name: 'Notes', tools: stored, ...more }) as Connector;

function show(more: Partial<Connector> = {}) {
  const client = {
    'connector.get': async () => ({ connector: connector() }),
    'connector.update': async ({ patch }: { patch: { tools: ConnectorToolRow[] } }) => {
      if (problem) throw problem;
      stored = patch.tools;
      return { connector: connector() };
    },
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: EngineService, useValue: { client } },
      { provide: ConnectorTestService, useValue: { isFetching: () => false } },
    ],
  });
  const fixture = TestBed.createComponent(ToolPermissionsComponent);
  const tools = [{ name: 'look', annotations: { readOnlyHint: true } }, { name: 'work' }];
  fixture.componentRef.setInput('connector', connector(more));
  fixture.componentRef.setInput('cache', { tools, fingerprint: 'a', fetchedAt: '' });
  fixture.componentRef.setInput('toolTokens', { look: 12345 });
  fixture.detectChanges();
  const element = fixture.nativeElement as HTMLElement;
  const control = (group: string, choice?: string): HTMLInputElement =>
    choice === undefined
      ? element.querySelector<HTMLInputElement>(`[aria-label="${group}"]`)!
      : [...element.querySelectorAll(`[aria-label="${group}"] label`)]
          .find(({ textContent }) => textContent.trim() === choice)!
          .querySelector('input')!;
  return { fixture, element, control };
}

beforeEach(() => {
  stored = [{ name: 'work', permission: 'ask' }];
  problem = null;
});

it('keeps every one of several quick changes', async () => {
  const { fixture, control } = show();
  expect([control('look permission', 'Always allow').checked, control('look access', 'Read-only').checked]).toEqual([
    true,
    true,
  ]);
  control('work permission', 'Blocked').click();
  control('look always loaded').click();
  control('work access', 'Read-only').click();
  await vi.waitFor(
    () =>
      expect(stored).toEqual([
        { name: 'work', permission: 'block', readOnly: true },
        { name: 'look', permission: 'ask', alwaysLoaded: true },
      ]),
    20_000,
  );
  fixture.detectChanges();
  expect([control('work always loaded').disabled, control('look permission', 'Needs approval').checked]).toEqual([
    true,
    true,
  ]);
});

it('shows what is stored when a change was refused', async () => {
  const { fixture, control } = show();
  problem = new Error('You can read this workspace but not add to it.');
  control('work permission', 'Blocked').click();
  fixture.detectChanges();
  await vi.waitFor(() => expect(TestBed.inject(ToastService).toasts()[0]?.message).toBe(problem!.message), 20_000);
  fixture.detectChanges();
  expect(control('work permission', 'Needs approval').checked).toBe(true);
});

it('leaves the tools of a plugin to the plugin', () => {
  const source = { kind: 'plugin', pluginId: 'sun', pluginName: 'Sun', connectorId: 'a' } as const;
  const { element } = show({ source });
  expect(element.textContent).toContain('Managed by the plugin that installed this connector.');
  expect([...element.querySelectorAll('input')].every((input) => input.disabled)).toBe(true);
});
