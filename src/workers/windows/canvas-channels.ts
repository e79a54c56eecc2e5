import type { CanvasRoom } from '@corvelane/core/replica/canvases/canvas-rooms';
import type { EngineEvent, EngineHandlers, RpcPort } from '@corvelane/protocol';
import { CanvasRelayMessage, isCanvasChannelMessage } from '@corvelane/protocol/ipc/canvas-channel';
import { parseJsonAs } from '@corvelane/storage/json-file';

type OpenRoom = (path: string, receive: (text: string) => void) => CanvasRoom | null;

interface Held {
  readonly path: string;
  relay: CanvasRoom | null;
}

/** Passes what people on a canvas tell each other between one window and the relay, unread. */
export function canvasChannels(port: RpcPort, openRelay: OpenRoom) {
  /** By the id that the window chose. */
  const channels = new Map<string, Held>();
  let isOver = false;

  const tellStatus = (id: string, relay: CanvasRoom): void => {
    const ready = relay.connected();
    const event: EngineEvent = {
      type: 'canvas.status',
      id,
      ready,
      clientId: ready ? relay.clientId() : null,
      clients: ready ? relay.clients() : [],
    };
    port.postMessage({ channel: 'event', event });
  };

  const join = (id: string, held: Held): void => {
    if (held.relay && !held.relay.closed()) return;
    const relay = openRelay(held.path, (text) => {
      const read = parseJsonAs(text, CanvasRelayMessage);
      if (read.ok) port.postMessage({ channel: 'canvas', id, ...read.value });
    });
    held.relay = relay;
    relay?.onChange(() => {
      if (channels.get(id) === held) tellStatus(id, relay);
    });
  };

  const listen = (message: unknown): void => {
    if (!isCanvasChannelMessage(message)) return;
    const { id, subtype, payload } = message;
    channels.get(id)?.relay?.send(JSON.stringify({ subtype, payload }));
  };
  port.on('message', listen);

  const handlers = {
    'canvas.open': ({ id, path }) => {
      // A window may go while its request waits for the services. Nobody would ever leave its room.
      if (isOver || channels.has(id)) return {};
      const held: Held = { path, relay: null };
      channels.set(id, held);
      join(id, held);
      return {};
    },
    'canvas.reopen': ({ id }) => {
      const held = channels.get(id);
      if (held) join(id, held);
      return {};
    },
    'canvas.close': ({ id }) => {
      const held = channels.get(id);
      // Forgotten first, so that the window hears nothing more of it.
      channels.delete(id);
      held?.relay?.close();
      return {};
    },
  } satisfies Partial<EngineHandlers>;

  const dispose = (): void => {
    isOver = true;
    port.off?.('message', listen);
    const open = [...channels.values()];
    channels.clear();
    for (const { relay } of open) relay?.close();
  };
  return { handlers, dispose };
}
