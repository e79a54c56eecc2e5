import { computed, signal } from '@angular/core';
import { ENGINE_EXITED, ENGINE_NOT_STARTED, type EngineClient, type EngineNotice, RpcError } from '@corvelane/protocol';
import { failPendingRequests, rpcClientOf, unavailableClient } from '@corvelane/protocol/ipc/client';
import type { EngineContract } from '@corvelane/protocol/ipc/contract/engine';
import { isRpcResponse, operationsOf } from '@corvelane/protocol/ipc/rpc';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { WindowBridge } from '@corvelane/shared/bridge/window';
import { engineUnavailableSentence } from '../../failure-sentences.ts';
import { type EnginePort, type PortRequest, requestPort } from './engine-port.ts';

export type EngineConnection = ReturnType<typeof engineConnection>;
type ShellSide = Pick<WindowBridge, 'requestEnginePort' | 'onEngineUnavailable' | 'restartEngine'>;

/** The shell tells within this time that the engine has ended. */
const NOTICE_MS = 1000;
/** The engine may be well, though this window's way to it is gone. */
const CUT_OFF = new RpcError('The connection to the workspace was lost.', ENGINE_EXITED);
export const isCutOff = (error: unknown): boolean => error === CUT_OFF;

const notStarted = () => new RpcError('The workspace engine did not start.', ENGINE_NOT_STARTED);

/** The window's one way to the engine: a port that is replaced whenever the engine comes back. */
export function engineConnection(bridge: ShellSide, page: EventTarget) {
  const ready = signal(false);
  const connectionId = signal(0);
  const unavailableNotice = signal<EngineNotice | null>(null);
  const messages = new Emitter<unknown>('A message of the engine could not be taken');
  const losses = new Emitter('The loss of the engine could not be handled');
  const cuts = new Emitter('The lost connection to the engine could not be handled');
  const returns = new Emitter('The return of the engine could not be handled');

  let port: EnginePort | undefined;
  let awaited: PortRequest | undefined;
  let unavailable: RpcError | null = null;
  let current: EngineClient = unavailableClient<EngineContract>(null, notStarted());
  let stopWatching = (): void => {};

  /** The same for the whole life of the window, whichever port stands behind it. */
  const client: EngineClient = operationsOf<EngineContract>(null, (method) => (params, signal) => {
    const operations = current as unknown as Record<
      string,
      (params: unknown, signal?: AbortSignal) => Promise<unknown>
    >;
    return operations[method]!(given(params as object), signal);
  });

  function hangUp(reason: RpcError): void {
    failPendingRequests(current, reason);
    current = unavailableClient<EngineContract>(null, reason);
    port?.close();
    port = undefined;
    losses.emit();
  }

  function onEngineUnavailable(notice: EngineNotice): void {
    unavailable = new RpcError(engineUnavailableSentence(notice), notice.code);
    ready.set(false);
    unavailableNotice.set(notice);
    awaited?.fail(unavailable);
    hangUp(unavailable);
  }

  function onPortClosed(closed: EnginePort): void {
    if (closed !== port) return;
    const wasReady = ready();
    ready.set(false);
    hangUp(CUT_OFF);
    if (wasReady) cuts.emit();
  }

  return {
    client,
    ready: ready.asReadonly(),
    /** Grows by one with every connection, so that editors know when to open their documents again. */
    connectionId: connectionId.asReadonly(),
    unavailableNotice: unavailableNotice.asReadonly(),
    engineExited: computed(() => unavailableNotice() !== null),
    unavailableSentence: computed(() => engineUnavailableSentence(unavailableNotice() ?? { code: ENGINE_EXITED })),
    onEngineUnavailable,

    /** Every message that is not an answer to a request. */
    onMessage: messages.on,
    /** Whatever was open on the port is gone. */
    onLost: losses.on,
    /** The port closed, and nobody said that the engine has ended: a new port may do. */
    onCutOff: cuts.on,
    onReconnect: returns.on,
    post: (message: unknown): void => port?.postMessage(message),

    /** A port that stayed open beside the new one would bring every event twice. */
    open: async (): Promise<void> => {
      hangUp(notStarted());
      unavailable = null;
      unavailableNotice.set(null);
      stopWatching();
      stopWatching = bridge.onEngineUnavailable(onEngineUnavailable);
      awaited = requestPort(bridge, page);
      let opened: EnginePort;
      try {
        opened = await awaited.port;
      } finally {
        awaited = undefined;
      }
      port = opened;
      current = rpcClientOf<EngineContract>(null, opened);
      opened.onClosed(() => setTimeout(onPortClosed, NOTICE_MS, opened));
      opened.on('message', (message) => isRpcResponse(message) || messages.emit(message));
    },

    /** The first screen has what it needs. */
    settle: (): void => {
      if (!port) throw unavailable ?? CUT_OFF;
      ready.set(true);
      connectionId.update((id) => id + 1);
      returns.emit();
    },

    restartEngineProcess: async (): Promise<void> => {
      const { started } = await bridge.restartEngine();
      if (!started) throw notStarted();
    },
  };
}

/** Leaves out what the caller did not give. */
const given = (params: object): object =>
  Object.fromEntries(Object.entries(params).filter(([, value]) => value !== undefined));
