import { Emitter } from '@corvelane/protocol/util/emitter';
import { Doc } from 'yjs';
import { relayLink } from '../pages/open-pages.ts';
import type { ReplicaState } from '../state.ts';
import { canvasToSync } from './canvases.ts';

/** The people who have a canvas open at the moment, and what they tell each other. */
export interface CanvasRoom {
  connected(): boolean;
  /** This editor's id in the room. */
  clientId(): string;
  /** Everybody in the room, this editor included. */
  clients(): string[];
  /** Also told when the room closes. */
  onChange(listener: () => void): void;
  send(text: string): void;
  closed(): boolean;
  close(): void;
}

/** Joins the room of a canvas. Null while the cloud does not know the canvas, or nothing may reach it. */
export function openCanvasRoom(
  replica: ReplicaState,
  path: string,
  receive: (text: string) => void,
): CanvasRoom | null {
  const canvas = canvasToSync(replica, replica.registry.live(path)?.id);
  const link = canvas && relayLink(replica);
  if (!canvas || !link) return null;
  const changed = new Emitter();
  // The scene itself travels by other ways; nothing is ever written into this document.
  const document = new Doc();
  const relay = link.attach(canvas.id, canvas.contentEpoch, document);
  let isClosed = false;
  const close = (): void => {
    if (isClosed) return;
    isClosed = true;
    replica.canvasRooms.delete(close);
    relay.detach();
    document.destroy();
    changed.emit();
    changed.clear();
  };
  relay.awareness.setLocalState({});
  relay.awareness.on('change', () => changed.emit());
  relay.onConnected(() => changed.emit());
  relay.onStateless((text) => {
    if (!isClosed) receive(text);
  });
  replica.canvasRooms.set(close, canvas.id);
  replica.historyDue.add(canvas.id);
  return {
    connected: () => !isClosed && relay.connected(),
    clientId: () => String(relay.awareness.clientID),
    clients: () => (isClosed ? [] : Array.from(relay.awareness.getStates().keys(), String)),
    onChange: (listener) => void changed.on(listener),
    send: (text) => {
      if (!isClosed) relay.sendStateless(text);
    },
    closed: () => isClosed,
    close,
  };
}
