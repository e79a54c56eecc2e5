import type { EngineEvent, RpcPort } from '@corvelane/protocol';
import { type EngineHandlers, engineContract } from '@corvelane/protocol/ipc/contract/engine';
import { encodeDocText, isDocMessage, type DocMessage, type DocMessageKind } from '@corvelane/protocol/ipc/doc-channel';
import { serveRpc } from '@corvelane/protocol/ipc/server';
import { applyAwarenessUpdate, encodeAwarenessUpdate, type Awareness } from 'y-protocols/awareness';
import { EditorOrigin } from '../documents/shadow-doc.ts';
import type { Engine } from '../engine/engine.ts';
import { engineHandlers } from './engine-handlers.ts';

const AWARENESS_IPC_ORIGIN = 'ipc';

/**
 * Serves one window on its port: requests, events, and the pages that it has open. Answers how to stop; pages that the
 * window left open stay with the engine.
 */
export function attachEngineRpc(engine: Engine, port: RpcPort, extra: Partial<EngineHandlers> = {}): () => void {
  const forwarding = new Map<string, () => void>();
  const send = (docId: string, kind: DocMessageKind, payload: Uint8Array): void =>
    port.postMessage({ channel: 'doc', docId, kind, payload } satisfies DocMessage);

  function forward(docId: string): void {
    const document = engine.liveDoc(docId);
    if (!document || forwarding.has(docId)) return;
    const stops = [
      document.shadow.onUpdate((update, origin) => {
        if (!(origin instanceof EditorOrigin && origin.docId === docId)) send(docId, 'update', update);
      }),
      engine.docOnDisk.on(({ shadow, text }) => {
        if (shadow === document.shadow) send(docId, 'on-disk', encodeDocText(text));
      }),
      engine.docWriting.on(({ shadow, hash }) => {
        if (shadow === document.shadow) send(docId, 'writing', encodeDocText(hash));
      }),
      document.awareness && forwardAwareness(document.awareness, (update) => send(docId, 'awareness', update)),
    ];
    forwarding.set(docId, () => stops.forEach((stop) => stop?.()));
  }

  function stopForwarding(docId: string): void {
    forwarding.get(docId)?.();
    forwarding.delete(docId);
  }

  function take({ docId, kind, payload }: DocMessage): void {
    const document = engine.liveDoc(docId);
    if (!document) return;
    if (kind === 'sync-step-1') {
      send(docId, 'sync-step-2', document.shadow.diffFrom(payload));
      send(docId, 'on-disk', encodeDocText(document.disk.text()));
    } else if (kind === 'update') {
      document.shadow.applyTyped(payload, new EditorOrigin(docId), engine.stamp());
    } else if (kind === 'awareness' && document.awareness) {
      applyAwarenessUpdate(document.awareness, payload, AWARENESS_IPC_ORIGIN);
    }
  }

  const listen = (message: unknown): void => {
    if (!isDocMessage(message)) return;
    try {
      take(message);
    } catch (error) {
      // A damaged update must not take the texts of all other pages down with it.
      console.error(`a ${message.kind} message for ${message.docId} was dropped`, error);
    }
  };
  port.on('message', listen);

  const stopServing = serveRpc(
    engineContract,
    {
      ...engineHandlers(engine),
      'workspace.tree': async ({ namespace }) => {
        const tree = await engine.tree(namespace);
        // The model's long work begins once a window has something to show.
        engine.startSemanticBackfill();
        return { tree };
      },
      'doc.open': async ({ path, seed }) => {
        const { seeded } = await engine.docOpen(path, seed);
        const docId = engine.docHandle(path);
        forward(docId);
        return { docId, seeded };
      },
      'doc.close': async ({ docId }) => {
        stopForwarding(docId);
        await engine.docClose(docId);
        return {};
      },
      ...extra,
    },
    port,
  );
  const stopEvents = engine.events.on((event: EngineEvent) => {
    if (event.type !== 'workspace.event') port.postMessage({ channel: 'event', event });
  });

  return () => {
    for (const docId of Array.from(forwarding.keys())) stopForwarding(docId);
    port.off?.('message', listen);
    stopServing();
    stopEvents();
  };
}

function forwardAwareness(awareness: Awareness, send: (update: Uint8Array) => void): () => void {
  type Change = { added: number[]; updated: number[]; removed: number[] };
  const tell = ({ added, updated, removed }: Change, origin: unknown): void => {
    const clients = [...added, ...updated, ...removed];
    if (origin !== AWARENESS_IPC_ORIGIN && clients.length) send(encodeAwarenessUpdate(awareness, clients));
  };
  awareness.on('update', tell);
  return () => awareness.off('update', tell);
}
