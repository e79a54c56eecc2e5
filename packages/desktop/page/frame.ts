import { FRAME_KEYS, WIRE } from '../src/window/inner.ts';
import { isBrowserKey } from './keys.ts';

/** With these a frame could send data anywhere, whatever its policy says. */
const CONNECTORS = ['RTCPeerConnection', 'webkitRTCPeerConnection'];

/** Runs first in every frame. Gives the way to the shell and leaves none behind. */
export function closeFrame(): ((text: string) => void) | undefined {
  const names = globalThis as unknown as Record<string, ((text: string) => void) | undefined>;
  const outlet = names[WIRE.outlet];
  for (const name of [WIRE.outlet, ...CONNECTORS]) delete names[name];
  return outlet;
}

/** A link would put another page in the place of a sandboxed document, which may not load it. The shell hears of it instead. */
export function reportLinks(): void {
  if (!location.hostname.endsWith('.cvl-sandbox.localhost')) return;
  const tell = (globalThis as unknown as Record<string, (text: string) => void>)[FRAME_KEYS.outlet];
  const place = (address: string): string => address.split('#')[0]!;
  for (const type of ['click', 'auxclick'] as const) {
    addEventListener(type, (event) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
      if (!event.isTrusted || event.defaultPrevented || event.button === 2 || !link) return;
      if (!/^(?:https?|mailto):/.test(link.href) || place(link.href) === place(location.href)) return;
      event.preventDefault();
      tell?.(JSON.stringify({ leave: link.href }));
    });
  }
}

/**
 * Keys pressed inside a frame never reach the page around it. Those that the frame leaves alone and that may be one of
 * the application's shortcuts are passed on. Runs beside the frame's own scripts, in a world of its own.
 */
export function passKeysOn(): void {
  if (self === top) return;
  const pass = (globalThis as unknown as Record<string, (text: string) => void>)[FRAME_KEYS.outlet];
  const last = (event: KeyboardEvent): void => {
    if (event.defaultPrevented || !event.isTrusted || !isBrowserKey(event)) return;
    event.preventDefault();
    const { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey } = event;
    pass?.(JSON.stringify({ key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey }));
  };
  // Joining the end of the queue with every event makes this the last to see it.
  addEventListener(
    'keydown',
    () => {
      removeEventListener('keydown', last);
      addEventListener('keydown', last);
    },
    true,
  );
}
