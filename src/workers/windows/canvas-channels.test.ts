/*
 * Tests the canvas channels between a window's port and the shared rooms, with both ends played by
 * fakes. `open` builds a port that keeps what is posted and a factory that keeps each room it
 * makes. Tests then speak as the window through `say` or `handlers`, and as the room through
 * `receive` and `hear`. Rooms stay in the list after they close, so its length counts how often
 * one was joined.
 */
import type { CanvasRoom } from '@corvelane/core/replica/canvases/canvas-rooms';
import { expect, test } from 'vitest';
import { canvasChannels } from './canvas-channels.ts';

class Room implements CanvasRoom {
  readonly sent: string[] = [];
  isOpen = false;
  isClosed = false;
  /**
   * Does nothing until `onChange` sets it, so a room may close before anyone listens.
   */
  hear: () => void = () => {};
  readonly path: string;
  readonly receive: (text: string) => void;
  constructor(path: string, receive: (text: string) => void) {
    this.path = path;
    this.receive = receive;
  }
  connected = (): boolean => this.isOpen;
  clientId = (): string => 'me';
  clients = (): string[] => ['me', 'you'];
  onChange = (hear: () => void): void => void (this.hear = hear);
  send = (text: string): void => void this.sent.push(text);
  closed = (): boolean => this.isClosed;
  close(): void {
    this.isOpen = false;
    this.isClosed = true;
    // Tells of the change after both flags are set, so a listener that asks at once sees a closed
    // room.
    this.hear();
  }
}

function open(hasRelay = true) {
  const rooms: Room[] = [];
  const posted: unknown[] = [];
  const listeners = new Set<(message: unknown) => void>();
  const port = {
    postMessage: (message: unknown) => void posted.push(message),
    on: (_: string, listener: (message: unknown) => void) => listeners.add(listener),
    off: (_: string, listener: (message: unknown) => void) => listeners.delete(listener),
  };
  const channels = canvasChannels(port, (path, receive) => {
    // Null stands for a workspace that has no relay, and no room is noted.
    if (!hasRelay) return null;
    rooms.push(new Room(path, receive));
    return rooms.at(-1)!;
  });
  const say = (message: unknown): void => listeners.forEach((hear) => hear(message));
  return { ...channels, rooms, posted, say, listeners };
}

/**
 * The room always gives its client id and both clients, so the null and the empty list expected
 * when it is not ready must come from the channels.
 */
const status = (ready: boolean) => ({
  channel: 'event',
  event: { type: 'canvas.status', id: 'a', ready, clientId: ready ? 'me' : null, clients: ready ? ['me', 'you'] : [] },
});

test('passes messages both ways, and says who is in the room', () => {
  const { handlers, rooms, posted, say } = open();
  handlers['canvas.open']({ id: 'a', path: 'one.canvas' });
  // An id that is already open keeps its room, so the second path is not joined.
  handlers['canvas.open']({ id: 'a', path: 'two.canvas' });
  expect(rooms.map(({ path }) => path)).toEqual(['one.canvas']);
  const [room] = rooms as [Room];

  say({ channel: 'canvas', id: 'a', subtype: 'pointer', payload: { x: 1 } });
  // Neither an id without a room nor a message of another channel may reach the room; only the
  // first message is sent.
  say({ channel: 'canvas', id: 'b', subtype: 'pointer', payload: {} });
  say({ channel: 'doc', id: 'a' });
  expect(room.sent).toEqual(['{"subtype":"pointer","payload":{"x":1}}']);

  // The first text is not JSON and the second has no subtype. Both are dropped without an error,
  // and only the third is posted.
  for (const text of ['no json', '{"payload":1}', '{"subtype":"scene","payload":[2]}']) room.receive(text);
  room.isOpen = true;
  room.hear();
  expect(posted).toEqual([{ channel: 'canvas', id: 'a', subtype: 'scene', payload: [2] }, status(true)]);
});

test('a room that was lost can be joined again, and one that was left says no more', () => {
  const { handlers, rooms, posted, dispose, listeners } = open();
  // Nothing was open under this id, so there is no path to join again and no room is made.
  handlers['canvas.reopen']({ id: 'a' });
  handlers['canvas.open']({ id: 'a', path: 'one.canvas' });
  rooms[0]!.close();
  expect(posted).toEqual([status(false)]);
  handlers['canvas.reopen']({ id: 'a' });
  // The room from the line before is not closed, so this makes no other. Three rooms in all: the
  // first, the one joined again, and the one for b.
  handlers['canvas.reopen']({ id: 'a' });
  handlers['canvas.open']({ id: 'b', path: 'one.canvas' });
  expect(rooms).toHaveLength(3);
  handlers['canvas.close']({ id: 'a' });
  dispose();
  // After `dispose` an open must do nothing. A room made here would never be closed and would fail
  // the next check.
  handlers['canvas.open']({ id: 'c', path: 'late.canvas' });
  expect(rooms.every((room) => room.isClosed)).toBe(true);
  // Closing a room calls its listener, yet the one status from the lost room stays the only one:
  // leaving on purpose is not reported.
  expect(posted).toHaveLength(1);
  expect(listeners.size).toBe(0);
});

// Opening, sending and closing must all pass quietly when no room could be made, without even a
// status.
test('without a relay there is nothing to pass', () => {
  const { handlers, posted, say } = open(false);
  handlers['canvas.open']({ id: 'a', path: 'one.canvas' });
  say({ channel: 'canvas', id: 'a', subtype: 'pointer', payload: {} });
  handlers['canvas.close']({ id: 'a' });
  expect(posted).toEqual([]);
});
