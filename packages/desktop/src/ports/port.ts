import { WebSocket, type RawData } from 'ws';
import { pack, packedPieces, unpack, type Bytes } from './codec.ts';
import type { Stop } from '../stop.ts';
import { Emitter } from '@corvelane/protocol/util/emitter';

const INVALID_DATA = 1007;

/** This process's end of a window's port. */
export interface Port {
  post(value: unknown): void;
  /** The same for a long value, which later ones may overtake. */
  postInTurns(value: unknown, othersWait: () => Promise<void> | null): Promise<void>;
  listen(hear: (value: unknown) => void): Stop;
  /** Lets messages in. Until then they wait, so nothing is lost before the first listener. */
  begin(): void;
  close(): void;
  /** The window closed the port, reloaded or went away. Also tells those who ask afterwards. */
  onClosed(hear: () => void): Stop;
}

export function portOver(socket: WebSocket): Port {
  const heard = new Emitter<unknown>();
  const closed = new Emitter();
  let parts: Bytes[] = [];

  socket.pause();
  socket.on('message', (data, isBinary) => {
    if (isBinary) {
      parts.push(ownBytes(data));
      return;
    }
    const packed = { text: (data as Buffer).toString(), parts };
    parts = [];
    let value: unknown;
    try {
      value = unpack(packed);
    } catch {
      socket.close(INVALID_DATA);
      return;
    }
    heard.emit(value);
  });
  socket.on('close', () => closed.emit());
  // A window that vanishes resets its connection; "close" follows and says all there is to know.
  socket.on('error', () => {});

  const isOpen = (): boolean => socket.readyState === WebSocket.OPEN;
  const send = (text: string | Buffer, binaries: readonly Bytes[]): void => {
    for (const part of binaries) socket.send(part);
    socket.send(text, { binary: false });
  };

  return {
    post(value) {
      if (!isOpen()) return;
      const packed = pack(value);
      send(packed.text, packed.parts);
    },
    async postInTurns(value, othersWait) {
      const pieces: Buffer[] = [];
      const binaries: Bytes[] = [];
      for (const piece of packedPieces(value, binaries)) {
        pieces.push(Buffer.from(piece));
        const pause = othersWait();
        if (pause) await pause;
      }
      // Joined step by step as well: the system hands out that much memory slowly.
      const text = Buffer.allocUnsafeSlow(pieces.reduce((sum, { length }) => sum + length, 0));
      let end = 0;
      for (const piece of pieces) {
        end += piece.copy(text, end);
        const pause = othersWait();
        if (pause) await pause;
      }
      if (isOpen()) send(text, binaries);
    },
    listen: heard.on,
    begin: () => socket.resume(),
    close() {
      socket.resume(); // the answer to the farewell must be read
      socket.close();
    },
    onClosed(hear) {
      const stop = closed.on(hear);
      if (socket.readyState === WebSocket.CLOSED) queueMicrotask(hear);
      return stop;
    },
  };
}

/** Bytes with a buffer of their own: a view would keep everything read along with them in memory. */
function ownBytes(data: RawData): Bytes {
  const bytes = data as Buffer<ArrayBuffer>;
  return bytes.length === bytes.buffer.byteLength ? new Uint8Array(bytes.buffer) : new Uint8Array(bytes);
}
