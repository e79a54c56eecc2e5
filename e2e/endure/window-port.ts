import type { RpcPort } from '@corvelane/protocol';
import type { Page } from 'playwright-core';
import { portIn } from '../ask-engine.ts';

declare global {
  var toEngine: Record<string, (message: string) => void>;
}

let ports = 0;

/** One more port to the engine of a running application, through its window, and gone with it. */
export async function portThrough(page: Page): Promise<RpcPort> {
  const name = `port${++ports}`;
  const listeners = new Set<(message: unknown) => void>();
  await page.exposeFunction(name, (message: string) => {
    const read = JSON.parse(message, (_, value) => (Array.isArray(value?.bytes) ? new Uint8Array(value.bytes) : value));
    for (const hear of listeners) hear(read);
  });
  const opened = await portIn(page);
  await opened.evaluate((port, own) => {
    const bytes = (_: string, value: unknown): unknown =>
      value instanceof Uint8Array ? { bytes: Array.from(value) } : value;
    const hear = (globalThis as unknown as Record<string, (message: string) => void>)[own]!;
    // Of events only moves are listened to: passing on thousands would keep the window busier than they do by themselves.
    const isHeard = (data: { channel?: string; event?: { type: string } } | null): boolean =>
      data?.channel !== 'event' || data.event?.type === 'path.moved';
    port.addEventListener('message', ({ data }) => isHeard(data) && hear(JSON.stringify(data, bytes)));
    port.start();
    (globalThis.toEngine ??= {})[own] = (message) =>
      port.postMessage(
        JSON.parse(message, (_, value) => (Array.isArray(value?.bytes) ? new Uint8Array(value.bytes) : value)),
      );
  }, name);
  const post = (message: unknown): void => {
    const text = JSON.stringify(message, (_, value: unknown) =>
      value instanceof Uint8Array ? { bytes: Array.from(value) } : value,
    );
    // A window that was killed hears nothing, as the test knows.
    page.evaluate(([own, said]) => toEngine[own]!(said), [name, text] as const).catch(() => undefined);
  };
  return { postMessage: post, on: (_, hear) => listeners.add(hear), off: (_, hear) => listeners.delete(hear) };
}
