import { type CanvasChannelMessage, isCanvasChannelMessage } from '@corvelane/protocol/ipc/canvas-channel';
import type { EngineConnection } from './connection/connection.ts';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { inBackground } from './connection/reads.ts';
import type { Params } from './contract.ts';

/** The rooms in which people draw on one canvas together. */
export function canvasChannels({ client, onMessage, post }: EngineConnection) {
  const handlers = new Emitter<CanvasChannelMessage>('A canvas message could not be taken');
  onMessage((message) => {
    if (isCanvasChannelMessage(message)) handlers.emit(message);
  });
  return {
    onCanvasMessage: handlers.on,
    sendCanvasMessage: (message: Omit<CanvasChannelMessage, 'channel'>): void =>
      post({ channel: 'canvas', ...message }),
    canvasChannelOpen: (id: string, path: string): void =>
      inBackground('Opening a canvas room', client['canvas.open']({ id, path })),
    canvasChannelReopen: (id: string): void =>
      inBackground('Joining a canvas room again', client['canvas.reopen']({ id })),
    canvasChannelClose: (id: string): void => inBackground('Leaving a canvas room', client['canvas.close']({ id })),
    saveCanvasFiles: (path: string, files: Params<'canvas.saveFiles'>['files']) =>
      client['canvas.saveFiles']({ path, files }),
    loadCanvasFiles: (path: string, fileIds: string[]) => client['canvas.loadFiles']({ path, fileIds }),
  };
}
