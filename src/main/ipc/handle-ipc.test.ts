import type { Caller, Wire } from '@corvelane/desktop';
import { CODE_IN_MESSAGE, IPC_BAD_PAYLOAD } from '@corvelane/shared/bad-payload';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { IPC_ARGS } from './args.ts';
import { handleIpc, onIpc } from './handle-ipc.ts';

const caller = {} as Caller;
const handler = vi.fn<(...args: unknown[]) => unknown>();
let call: (...args: unknown[]) => unknown;
const wire = {
  answer: (_, f) => void (call = (...args) => f(caller, args)),
  hear: (_, f) => void (call = (...args) => f(caller, args)),
} as Pick<Wire, 'answer' | 'hear'>;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.resetAllMocks());

test.for<[keyof typeof IPC_ARGS, unknown[]]>([
  ['app-state', [1]],
  ['secret.set', ['openai']],
  ['secret.set', ['', 'key']],
  ['fetch-link-meta', ['']],
  ['telemetry.set', []],
  ['save-file-copy', ['../a.md', 'a.md']],
  ['save-file-copy', ['/a.md', 'a.md']],
  ['workspaceState.patch', [{ theme: 'dark' }]],
  ['menu.state', [{ 'page.new': { enabled: true } }]],
  ['native-edit', ['cut']],
  ['connector.installBundle', [{ filePath: 'a.zip' }]],
  ['connector.connect', [{ id: 'cnx_a', url: 'file:///etc', auth: 'none' }]],
])('%s refuses %j', async ([channel, args]) => {
  onIpc(wire, channel as 'menu.state', handler);
  call(...args);
  expect(handler).not.toHaveBeenCalled();
  handleIpc(wire, channel as 'reset-app', handler as never);
  await expect(call(...args)).rejects.toThrow(IPC_BAD_PAYLOAD);
  expect(console.warn).toHaveBeenCalledWith(`ipc: ${channel} was called with arguments its schema refuses`);
});

test('a handler gets what its schema made of the arguments, and then who called', async () => {
  handleIpc(wire, 'connector.disconnect', handler as never);
  handler.mockReturnValue('answer');
  expect(await call({ id: 'cnx_a', more: 1 })).toBe('answer');
  expect(handler).toHaveBeenCalledWith({ id: 'cnx_a' }, caller);
});

test('the page gets a failure in words, and the log all of it', async () => {
  handleIpc(wire, 'export-diagnostics', handler as never);
  const failure = Object.assign(new Error("ENOSPC: no space left on device, open '/x'"), { code: 'ENOSPC' });
  handler.mockRejectedValue(failure);
  await expect(call()).rejects.toThrow('The disk is full.');
  expect(console.warn).toHaveBeenCalledWith('ipc: export-diagnostics failed', failure);
});

test('the refusal is found among other words, but not as the beginning of another', () => {
  expect(CODE_IN_MESSAGE.test(`Error invoking: ${IPC_BAD_PAYLOAD}: x`)).toBe(true);
  expect(CODE_IN_MESSAGE.test(`${IPC_BAD_PAYLOAD}_2`)).toBe(false);
});
