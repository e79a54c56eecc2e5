import { WebSocket, type RawData } from 'ws';
import { pack, packedPieces, unpack, type Bytes } from './codec.ts';
import { aheadOf, lastOf } from './pieces.ts';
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
  const send = (texts: readonly (string | Buffer)[], binaries: readonly Bytes[]): void => {
    for (const part of binaries) socket.send(part);
    for (const text of texts) socket.send(text, { binary: false });
  };

  return {
    post(value) {
      if (!isOpen()) return;
      const { text, parts: binaries } = pack(value);
      const { pieces, rest } = aheadOf(text);
      send([...pieces, lastOf(rest, pieces.length)], binaries);
    },
    async postInTurns(value, othersWait) {
      const texts: Buffer[] = [];
      const binaries: Bytes[] = [];
      let left = '';
      for (const part of packedPieces(value, binaries)) {
        const { pieces, rest } = aheadOf(left + part);
        texts.push(...pieces.map((piece) => Buffer.from(piece)));
        left = rest;
        const pause = othersWait();
        if (pause) await pause;
      }
      texts.push(Buffer.from(lastOf(left, texts.length)));
      // Together, so that no other message comes between them.
      if (isOpen()) send(texts, binaries);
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
