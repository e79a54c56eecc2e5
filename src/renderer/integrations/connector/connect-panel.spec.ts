/*
 * Drives ConnectPanelComponent through its rendered page, with the engine and the bridge replaced
 * by objects that log calls in asked and reply from answers. The connection state is the known
 * signal, which tests change inside a prepared answer because the refresh functions here do
 * nothing. A test renders with show(), acts with type() and press(), then checks the page and the
 * logged calls. This state lives at module level, so beforeEach has to reset what an earlier test
 * left behind.
 */
import { signal } from '@angular/core';
import { type ComponentFixture, TestBed } from '@angular/core/testing';
import type { Connector } from '@corvelane/protocol';
import type { ConnectorConnection } from '@corvelane/shared/bridge/connectors';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { ConnectPanelComponent } from './connect-panel.ts';
import { DEVICE_SIGN_IN_POLL_MS, DEVICE_SIGN_IN_TIMEOUT_MS } from './device-sign-in.ts';

const notes: Connector = {
  id: 'cnx_a',
  name: 'Notes',
  path: 'team:Integrations/Notes.md',
  transport: 'http',
  url: 'https://notes.example/mcp',
  auth: 'oauth',
  notes: '',
  tools: [],
};

/**
 * Connection entries by connector id; an empty record means that nothing is connected.
 */
const known = signal<Record<string, ConnectorConnection>>({});
const listed = signal<{ connector: Connector }[]>([]);
/**
 * One entry for each call, as [name, ...arguments], in the order of the calls. Tests rely on that
 * order when they pick entries by index.
 */
const asked: unknown[][] = [];
let answers: Record<string, unknown>;
let fixture: ComponentFixture<ConnectPanelComponent>;

/**
 * Builds a fake call. The answer is looked up at call time, so a test can replace it between two
 * presses. A function is run with the call's arguments, which lets it change known or reject;
 * anything else is returned as it is.
 */
const answer =
  (name: string) =>
  async (...given: unknown[]) => {
    // Logged before the answer is made, so calls that fail are in the list too.
    asked.push([name, ...given]);
    const prepared = answers[name];
    return typeof prepared === 'function' ? prepared(...given) : prepared;
  };

beforeEach(() => {
  // Emptied in place, because the fakes keep pushing to this same array.
  asked.length = 0;
  known.set({});
  // 'connect', 'signIn' and 'update' have no default, so a test that gets that far must prepare
  // them or the panel receives undefined.
  answers = { test: { ok: true, toolCount: 2, readOnlyCount: 1 }, secret: {}, disconnect: {}, signedIn: {} };
  const engine = {
    client: {
      'connector.test': answer('test'),
      'connector.signIn': answer('signIn'),
      'connector.update': answer('update'),
    },
    connectors: listed,
    connectorConnections: known,
    // Nothing is fetched, so known must already hold the new state by the time the panel asks for
    // a refresh.
    refreshConnectors: async () => {},
    refreshConnectorConnections: async () => {},
  };
  const bridge = {
    connectorConnect: answer('connect'),
    connectorSetSecret: answer('secret'),
    connectorDisconnect: answer('disconnect'),
    connectorConsent: answer('consent'),
    connectorSetSignedIn: answer('signedIn'),
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: EngineService, useValue: engine },
      { provide: BRIDGE, useValue: bridge },
    ],
  });
});
// Without this, fake time would leak into the next test, and settle() would choose the wrong way
// to wait.
afterEach(() => vi.useRealTimers());

/**
 * Has to run before the helpers below, which read fixture. A second call in one test points them
 * at the new panel.
 */
function show(more: Partial<Connector> = {}): void {
  const connector = { ...notes, ...more };
  listed.set([{ connector }]);
  fixture = TestBed.createComponent(ConnectPanelComponent);
  fixture.componentRef.setInput('connector', connector);
  fixture.detectChanges();
}
const element = (): HTMLElement => fixture.nativeElement as HTMLElement;
/**
 * Runs of whitespace become one space, so a sentence that the template breaks over two lines still
 * matches.
 */
const text = (): string => element().textContent.replace(/\s+/g, ' ');
/**
 * Gives undefined when no alert is shown, which tests use to check that an error has gone.
 */
const alert = (): string | undefined => element().querySelector('[role=alert]')?.textContent.trim();
const buttons = (): string[] => [...element().querySelectorAll('button')].map((button) => button.textContent.trim());
/**
 * Compares the whole trimmed label, so 'Connect' does not hit 'Connect with Notes'. A label that
 * is not there makes the test throw.
 */
async function press(label: string): Promise<void> {
  [...element().querySelectorAll('button')].find((button) => button.textContent.trim() === label)!.click();
  await settle();
}
async function settle(): Promise<void> {
  // Advancing by 0 ms runs pending promises and timers that are due, without reaching the next
  // poll of a device sign-in.
  if (vi.isFakeTimers()) await vi.advanceTimersByTimeAsync(0);
  else await fixture.whenStable();
  fixture.detectChanges();
}
function type(selector: string, value: string): void {
  const field = element().querySelector<HTMLInputElement>(selector)!;
  field.value = value;
  // Setting value from code fires no event, and the panel's signals listen for input.
  field.dispatchEvent(new Event('input'));
  fixture.detectChanges();
}

it('signs in through the browser, tells who, and tries the connector out', async () => {
  // known changes before the reply arrives, so the panel finds the identity when it reads the
  // connections afterwards.
  answers['connect'] = () => {
    known.set({ cnx_a: { connected: true, identity: 'ada@example.org' } });
    return { ok: true, storedIn: 'session' };
  };
  show();
  expect(text()).toContain('Not connected');
  await press('Connect with Notes');
  // The test call follows the sign-in without another press.
  expect(asked).toEqual([
    ['connect', 'cnx_a', notes.url, 'oauth'],
    ['test', { id: 'cnx_a' }],
  ]);
  expect(TestBed.inject(ToastService).toasts()[0]?.message).toBe('Connected to Notes as ada@example.org');
  expect(text()).toContain('Connected. 2 tools, 1 of them read-only.');
  expect(text()).toContain('Corvelane forgets this when it is closed');
  expect(buttons()).toEqual(['Test connection', 'Disconnect']);

  // known still says connected, so the failed test alone turns the status line to 'Not connected'.
  answers['test'] = { ok: false, error: 'Notes could not be reached: nothing answers there.' };
  await press('Test connection');
  expect(text()).toContain('Not connected');
  expect(alert()).toContain('Check its address and your connection');
});

// A reason that is given is shown, an empty one falls back to the standard sentence, and a
// rejected call shows its own message.
it.each([
  [{ ok: false, error: 'The vendor said no.' }, 'The vendor said no.'],
  [{ ok: false, error: '' }, 'The sign-in was not completed. Click Connect to try again.'],
  [() => Promise.reject(new Error('The shell is away.')), 'The shell is away.'],
])('a sign-in with an own app that fails keeps what was typed', async (outcome, sentence) => {
  answers['connect'] = outcome;
  show({ auth: 'own-app' });
  type('#cvl-cnx-client-id', ' 12 ');
  type('#cvl-cnx-client-secret', 'abc');
  await press('Connect');
  // What is stored is trimmed, ' 12 ' becoming '12', while the field keeps the spaces. Index 0
  // shows that storing comes before connecting.
  expect(asked[0]).toEqual(['secret', 'cnx_a', 'own-app', '{"client_id":"12","client_secret":"abc"}', notes.url]);
  expect(alert()).toBe(sentence);
  expect(element().querySelector<HTMLInputElement>('#cvl-cnx-client-id')!.value).toBe(' 12 ');
});

it('keeps keys for the server that the page names, and says when one is refused', async () => {
  show({ auth: 'api-key', secrets: ['API_KEY'] });
  // Two spaces trim to nothing, which must not count as a key.
  type('#cvl-cnx-secret-API_KEY', '  ');
  expect(element().querySelector<HTMLButtonElement>('form button')!.disabled).toBe(true);
  answers['secret'] = { error: 'Could not save that key.' };
  type('#cvl-cnx-secret-API_KEY', ' sesame ');
  await press('Save');
  expect([alert(), text().includes('Not set')]).toEqual(['Could not save that key.', true]);
  answers['secret'] = () => {
    known.set({ cnx_a: { connected: true, secretsSet: ['API_KEY'] } });
    return {};
  };
  // The refused key is still in its field, so it can be saved again without typing.
  await press('Save');
  // Index 0 is the refused attempt, index 1 the one that went through.
  expect(asked[1]).toEqual(['secret', 'cnx_a', 'API_KEY', 'sesame', notes.url]);
  expect([alert(), text().includes('Not set')]).toEqual([undefined, false]);
  expect(element().querySelector<HTMLInputElement>('#cvl-cnx-secret-API_KEY')!.value).toBe('');
  answers['disconnect'] = () => {
    known.set({});
    return {};
  };
  await press('Disconnect');
  expect(text()).toContain('Not set');
});

it('offers a sign-in for a server of one’s own that turns out to want one', async () => {
  // The unauthorized flag brings up the offer; an error text without it would not.
  answers['test'] = { ok: false, unauthorized: true, error: 'Notes needs a sign-in.' };
  answers['update'] = { connector: notes };
  answers['connect'] = { ok: true };
  show({ auth: 'none' });
  await press('Test connection');
  expect(text()).toContain('This server needs you to sign in before its tools work.');
  await press('Sign in with Notes');
  // Waits until both calls have been logged, for at most 20 seconds. The slice skips the test call
  // at index 0 and shows that the page is updated before the sign-in starts.
  await vi.waitFor(
    () =>
      expect(asked.slice(1, 3)).toEqual([
        ['update', { id: 'cnx_a', patch: { auth: 'oauth' } }],
        ['connect', 'cnx_a', notes.url, 'oauth'],
      ]),
    20_000,
  );
  // The same refusal, but for a connector with a catalogue entry, which gets no offer.
  show({ auth: 'none', catalog: 'notion' });
  await press('Test connection');
  expect(buttons()).toEqual(['Test connection']);
});

/**
 * With no secrets to wait for, signIn alone is enough to show the device sign-in at once.
 */
const device = { auth: 'none', signIn: { start: 'login', check: 'verify' } } as const;

it('shows the code of a server that signs people in by itself, until they have', async () => {
  vi.useFakeTimers();
  // Each check takes one off the front: the first poll is still pending and the second succeeds,
  // hence the two intervals below.
  const checks = ['pending', 'signed-in'];
  answers['signIn'] = ({ step }: { step: string }) =>
    step === 'start'
      ? { status: 'pending', userCode: 'KLRT-7429', verificationUrl: 'https://login.example' }
      : { status: checks.shift() };
  show(device);
  await press('Sign in with Notes');
  expect(text()).toContain('KLRT-7429');
  expect(element().querySelector('a')!.href).toBe('https://login.example/');
  await vi.advanceTimersByTimeAsync(2 * DEVICE_SIGN_IN_POLL_MS);
  fixture.detectChanges();
  expect(asked.find(([name]) => name === 'signedIn')).toEqual(['signedIn', 'cnx_a', true]);
  expect(text()).not.toContain('KLRT-7429');
});

it('gives up in the end, asks no more once it is closed, and opens nothing but web pages', async () => {
  vi.useFakeTimers();
  // Stays pending for good, with an address that is no web page: the code may be shown, but no
  // link.
  answers['signIn'] = { status: 'pending', userCode: 'A', verificationUrl: 'file:///etc/passwd' };
  show(device);
  await press('Sign in with Notes');
  // One interval beyond the timeout leaves room for the last poll.
  await vi.advanceTimersByTimeAsync(DEVICE_SIGN_IN_TIMEOUT_MS + DEVICE_SIGN_IN_POLL_MS);
  fixture.detectChanges();
  expect(element().querySelector('a')).toBeNull();
  expect(alert()).toBe('The sign-in timed out. Start it again to get a new code.');
  // Starts a new round of polling, so that destroying the panel has something to stop.
  await press('Start again');
  fixture.destroy();
  // Counted after the panel is gone: three more intervals must not add a call.
  const before = asked.length;
  await vi.advanceTimersByTimeAsync(3 * DEVICE_SIGN_IN_POLL_MS);
  expect(asked.length).toBe(before);
});
