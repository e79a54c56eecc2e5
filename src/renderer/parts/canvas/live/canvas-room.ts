import { CanvasCollabMessage } from '@corvelane/protocol/model/canvas/canvas-collab';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { Engine } from '../../../app/engine/engine.ts';

export type RoomAccess = Pick<
  Engine,
  | 'onEngineEvent'
  | 'onReconnect'
  | 'onCanvasMessage'
  | 'sendCanvasMessage'
  | 'canvasChannelOpen'
  | 'canvasChannelReopen'
  | 'canvasChannelClose'
>;

interface RoomState {
  /** Whether messages reach the others. */
  readonly ready: boolean;
  readonly clientId: string | null;
  /** Everybody who has the canvas open, this pane included. */
  readonly clients: readonly string[];
}
const NOBODY: RoomState = { ready: false, clientId: null, clients: [] };

/** The room of a canvas in which everybody is who has it open, on whatever device. Without a cloud it never gets ready. */
export class CanvasRoom {
  readonly #id = crypto.randomUUID();
  readonly #engine: RoomAccess;
  readonly #stops: readonly (() => void)[];
  readonly #path: () => string;
  /** The name under which it joined; the canvas may have got another one since. */
  #joined = '';
  #state = NOBODY;
  readonly heard = new Emitter<CanvasCollabMessage>('A message on a canvas could not be taken');
  /** Names those who were not there before. */
  readonly changed = new Emitter<{ newcomers: readonly string[] }>('A change in the room of a canvas was missed');

  constructor(engine: RoomAccess, path: () => string) {
    this.#engine = engine;
    this.#path = path;
    this.#stops = [
      engine.onEngineEvent((event) => {
        if (event.type === 'canvas.status' && event.id === this.#id) this.#enter(event);
        // The cloud may know the canvas by now, or be back.
        if (event.type === 'cloud.status' && !this.#state.ready) this.#joinAgain();
      }),
      engine.onReconnect(() => {
        this.#enter(NOBODY);
        this.#join();
      }),
      engine.onCanvasMessage(({ id, subtype, payload }) => {
        const message = id === this.#id ? CanvasCollabMessage.safeParse({ subtype, payload }) : null;
        if (message?.success) this.heard.emit(message.data);
      }),
    ];
    this.#join();
  }

  get state(): RoomState {
    return this.#state;
  }

  send(message: CanvasCollabMessage): void {
    if (this.#state.ready) this.#engine.sendCanvasMessage({ id: this.#id, ...message });
  }

  leave(): void {
    for (const stop of this.#stops) stop();
    this.heard.clear();
    this.changed.clear();
    this.#state = NOBODY;
    this.#engine.canvasChannelClose(this.#id);
  }

  #join(): void {
    this.#joined = this.#path();
    this.#engine.canvasChannelOpen(this.#id, this.#joined);
  }

  #joinAgain(): void {
    if (this.#joined === this.#path()) return this.#engine.canvasChannelReopen(this.#id);
    this.#engine.canvasChannelClose(this.#id);
    this.#join();
  }

  #enter({ ready, clientId, clients }: RoomState): void {
    const known = new Set([clientId, ...this.#state.clients]);
    this.#state = { ready, clientId, clients };
    this.changed.emit({ newcomers: clients.filter((client) => !known.has(client)) });
  }
}
