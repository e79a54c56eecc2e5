import { pack, unpack, type Bytes } from '../src/codec.ts';

/**
 * A real MessagePort whose other end is the process behind the address. What is posted early waits for the connection.
 * Posting null ends it: the browser tells nobody that a port was closed.
 */
export function openPort(address: string): MessagePort {
  const { port1: inner, port2: outer } = new MessageChannel();
  const socket = new WebSocket(address);
  socket.binaryType = 'arraybuffer';
  let parts: Bytes[] = [];

  const send = ({ data }: MessageEvent<unknown>): void => {
    if (data === null) {
      socket.close();
      return;
    }
    const packed = pack(data);
    for (const part of packed.parts) socket.send(part);
    socket.send(packed.text);
  };
  socket.onopen = () => (inner.onmessage = send);
  socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
    if (typeof data !== 'string') {
      parts.push(new Uint8Array(data));
      return;
    }
    const taken = parts;
    parts = [];
    // Moved instead of copied: nobody here needs them any more.
    inner.postMessage(
      unpack({ text: data, parts: taken }),
      taken.map((part) => part.buffer),
    );
  };
  socket.onclose = () => inner.close();
  return outer;
}
