import { relayDocumentName } from '@corvelane/protocol/model/cloud/relay-documents';
import type { ContentEpoch, ResourceId, WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { HocuspocusProvider, HocuspocusProviderWebsocket, WebSocketStatus } from '@hocuspocus/provider';
import type { Awareness } from 'y-protocols/awareness';
import type { Doc } from 'yjs';

/** The one connection over which a folder's live documents meet those of other devices. */
export class RelayLink {
  readonly #workspaceId: WorkspaceId;
  readonly #token: string;
  readonly #socket: HocuspocusProviderWebsocket;

  constructor(workspaceId: WorkspaceId, { url, token }: { url: string; token: string }) {
    this.#workspaceId = workspaceId;
    this.#token = token;
    this.#socket = new HocuspocusProviderWebsocket({ url });
  }

  /** Joins the live document of a page or canvas, which from then on takes part in every change. */
  attach(resourceId: ResourceId, epoch: ContentEpoch, document: Doc): RelayAttachment {
    const name = relayDocumentName({ workspaceId: this.#workspaceId, resourceId, epoch });
    return new RelayAttachment(this.#socket, name, this.#token, document);
  }

  /** The cloud has answered: whoever waits before the next attempt to connect need not wait any longer. */
  wake(): void {
    if (this.#socket.status === WebSocketStatus.Disconnected) void this.#socket.connect();
  }

  close(): void {
    this.#socket.destroy();
  }
}

export class RelayAttachment {
  readonly #provider: HocuspocusProvider;
  readonly #looked = new Emitter();
  readonly #refused = new Emitter();
  readonly #connected = new Emitter<boolean>();
  #wasConnected = false;
  /** Others who are in the document. */
  readonly awareness: Awareness;

  constructor(websocketProvider: HocuspocusProviderWebsocket, name: string, token: string, document: Doc) {
    const provider = new HocuspocusProvider({ websocketProvider, name, token, document, sessionAwareness: true });
    if (!provider.awareness) throw new Error('the relay provider was built without awareness');
    this.#provider = provider;
    this.awareness = provider.awareness;
    const look = (): void => {
      this.#tellConnected();
      this.#looked.emit();
    };
    provider.on('synced', look);
    provider.on('authenticated', look);
    provider.on('unsyncedChanges', look);
    provider.on('disconnect', () => this.#tellConnected());
    provider.on('authenticationFailed', () => {
      this.#tellConnected();
      this.#refused.emit();
    });
    provider.attach();
  }

  /** The person may only read the workspace; what is written here goes nowhere. */
  readOnly(): boolean {
    return this.#provider.authorizedScope === 'readonly';
  }

  connected(): boolean {
    return this.#provider.isSynced && this.#provider.isAuthenticated;
  }

  /** The relay has everything from here, and everything from there has arrived. */
  settled(): boolean {
    return this.connected() && (this.readOnly() || !this.#provider.hasUnsyncedChanges);
  }

  /** Waits until the document has settled; false when that takes too long or the relay refuses. */
  synced(timeoutMs: number): Promise<boolean> {
    if (this.settled()) return Promise.resolve(true);
    return new Promise((resolve) => {
      const over = (isSettled: boolean): void => {
        clearTimeout(timer);
        for (const stop of stops) stop();
        resolve(isSettled);
      };
      const timer = setTimeout(() => over(false), timeoutMs);
      const stops = [this.#looked.on(() => this.settled() && over(true)), this.#refused.on(() => over(false))];
    });
  }

  onSettled(listener: () => void): () => void {
    return this.#looked.on(() => {
      if (this.settled() && !this.readOnly()) listener();
    });
  }

  onConnected(listener: (connected: boolean) => void): () => void {
    return this.#connected.on(listener);
  }

  sendStateless(text: string): void {
    this.#provider.sendStateless(text);
  }

  onStateless(listener: (text: string) => void): void {
    this.#provider.on('stateless', ({ payload }: { payload: string }) => listener(payload));
  }

  detach(): void {
    for (const emitter of [this.#looked, this.#refused, this.#connected]) emitter.clear();
    this.#provider.destroy();
  }

  #tellConnected(): void {
    const connected = this.connected();
    if (connected === this.#wasConnected) return;
    this.#wasConnected = connected;
    this.#connected.emit(connected);
  }
}
