import type { EngineEvent } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { CanvasRoom, type RoomAccess } from './canvas-room.ts';

test('a canvas that was renamed joins its room again under its new name', () => {
  const asked: string[] = [];
  let hear: (event: EngineEvent) => void = () => {};
  const asks =
    (what: string) =>
    (_id: string, path = ''): void =>
      void asked.push(`${what} ${path}`.trim());
  const engine = {
    onEngineEvent: (listener: typeof hear) => ((hear = listener), () => {}),
    onReconnect: () => () => {},
    onCanvasMessage: () => () => {},
    canvasChannelOpen: asks('open'),
    canvasChannelReopen: asks('reopen'),
    canvasChannelClose: asks('close'),
  } as unknown as RoomAccess;
  let path = 'Stand.canvas';
  const room = new CanvasRoom(engine, () => path);
  const reachable = { type: 'cloud.status' } as EngineEvent;
  hear(reachable);
  path = 'Fair/Stand.canvas';
  hear(reachable);
  hear(reachable);
  room.leave();
  expect(asked).toEqual(['open Stand.canvas', 'reopen', 'close', 'open Fair/Stand.canvas', 'reopen', 'close']);
});
