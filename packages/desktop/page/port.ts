import { pack, unpack, type Bytes } from '../src/ports/codec.ts';
import { joiner } from '../src/ports/pieces.ts';

/**
 * A real MessagePort whose other end is the process behind the address. What is posted early waits for the connection.
 * Posting null ends it, and null arrives when the other end is gone: the browser tells nobody that a port was closed.
 */
export function openPort(address: string): MessagePort {
  const { port1: inner, port2: outer } = new MessageChannel();
  const socket = new WebSocket(address);
  socket.binaryType = 'arraybuffer';
  const deliver = deliveryTo(outer, inner);
  const joined = joiner();
  let parts: Bytes[] = [];

  const send = (data: unknown): void => {
    if (socket.readyState !== WebSocket.OPEN) return;
    if (data === null) {
      socket.close();
      return;
    }
    const packed = pack(data);
    for (const part of packed.parts) socket.send(part);
    socket.send(packed.text);
  };
  // The channel takes a turn of its own, which a closing window may not get any more: its last save would stay in there.
  // Only a port that was transferred, and so lost this method, still goes that way.
  const early: unknown[] = [];
  outer.postMessage = (data: unknown): void => {
    if (socket.readyState === WebSocket.CONNECTING) early.push(structuredClone(data));
    else send(data);
  };
  socket.onopen = () => {
    for (const data of early.splice(0)) send(data);
    inner.onmessage = ({ data }) => send(data);
  };
  socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
    if (typeof data !== 'string') {
      parts.push(new Uint8Array(data));
      return;
    }
    const text = joined(data);
    if (text === null) return;
    const taken = parts;
    parts = [];
    deliver(
      unpack({ text, parts: taken }),
      taken.map((part) => part.buffer),
    );
  };
  socket.onclose = () => {
    deliver(null);
    inner.close();
  };
  return outer;
}

/**
 * The channel copies every message, which for the list of a large workspace takes longer than reading it. So whoever has
 * started the port gets the messages themselves, once all that went through the channel before has arrived. One that was
 * transferred is started elsewhere, and goes on with the channel.
 */
function deliveryTo(outer: MessagePort, inner: MessagePort): (data: unknown, parts?: ArrayBuffer[]) => void {
  let isOpen = false;
  let [sent, arrived] = [0, 0];
  // The first of all listeners.
  outer.addEventListener('message', () => {
    arrived++;
  });
  outer.start = () => {
    isOpen = true;
    MessagePort.prototype.start.call(outer);
  };
  outer.close = () => {
    isOpen = false;
    MessagePort.prototype.close.call(outer);
  };
  return (data, parts = []) => {
    const isNext = isOpen && arrived === sent;
    sent++;
    if (isNext) outer.dispatchEvent(new MessageEvent('message', { data }));
    // The bytes are moved: nobody here needs them any more.
    else inner.postMessage(data, parts);
  };
}
