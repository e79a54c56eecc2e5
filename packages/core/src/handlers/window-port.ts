import type { EngineEvent, RpcPort } from '@corvelane/protocol';
import { type EngineHandlers, engineContract } from '@corvelane/protocol/ipc/contract/engine';
import {
  encodeDocChange,
  encodeDocPlace,
  encodeDocText,
  isDocMessage,
  type DocMessage,
  type DocMessageKind,
} from '@corvelane/protocol/ipc/doc-channel';
import { serveRpc } from '@corvelane/protocol/ipc/server';
import { longAnswer } from '@corvelane/protocol/util/long-answer';
import { changeBetween } from '@corvelane/protocol/util/text-change';
import { applyAwarenessUpdate, encodeAwarenessUpdate, type Awareness } from 'y-protocols/awareness';
import { EditorOrigin } from '../documents/shadow-doc.ts';
import type { Engine } from '../engine/engine.ts';
import type { LiveDocument } from '../engine/state.ts';
import { engineHandlers } from './engine-handlers.ts';

/** Hundreds of pages may be indexed in a second, and a window that drew each figure would be busy all the while. */
const PROGRESS_MS = 1000;

/**
 * Of a changed page's texts, a window is told only this much with each event. It reads the rest when it shows the history;
 * unasked, both texts of a long page would hold up whoever types there.
 */
const TOLD_LENGTH = 10_000;

const AWARENESS_IPC_ORIGIN = 'ipc';
/** The model's long work, which reads every page, begins once a window has had the time to show its first one. */
const UNTIL_MODELS_WORK_MS = 3000;

/**
 * Serves one window on its port: requests, events, and the pages that it has open. Answers how to stop, as when the window
 * closed, was loaded anew or died: its pages are closed then as it would have closed them.
 */
export function attachEngineRpc(engine: Engine, port: RpcPort, extra: Partial<EngineHandlers> = {}): () => void {
  const forwarding = new Map<string, () => void>();
  /**
   * What the window knows of the files of its pages. It hears only of changes: all of a long page, each time that it is
   * written, would hold up whoever types there.
   */
  const onDisk = new Map<string, string>();
  let isOver = false;
  let modelsWork: NodeJS.Timeout | undefined;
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
        const before = onDisk.get(docId);
        if (shadow !== document.shadow || before === undefined) return;
        onDisk.set(docId, text);
        const change = changeBetween(before, text) ?? { from: 0, to: 0, insert: '' };
        send(docId, 'on-disk-change', encodeDocChange(change));
      }),
      engine.docPlace.on((placed) => {
        if (placed === document) tellPlace(docId, document);
      }),
      document.awareness && forwardAwareness(document.awareness, (update) => send(docId, 'awareness', update)),
    ];
    forwarding.set(docId, () => stops.forEach((stop) => stop?.()));
  }

  const tellPlace = (docId: string, { place, path, deleted }: LiveDocument): void =>
    send(docId, 'place', encodeDocPlace({ place, path, ...(deleted && { deleted: true }) }));

  function stopForwarding(docId: string): void {
    forwarding.get(docId)?.();
    forwarding.delete(docId);
    onDisk.delete(docId);
  }

  function release(docId: string): void {
    stopForwarding(docId);
    engine.docClose(docId).catch(logged('a page of a window that is gone could not be written'));
  }

  function take({ docId, kind, payload }: DocMessage): void {
    const document = engine.liveDoc(docId);
    if (!document) return;
    if (kind === 'sync-step-1') {
      send(docId, 'sync-step-2', document.shadow.diffFrom(payload));
      onDisk.set(docId, document.mirror.text);
      send(docId, 'on-disk', encodeDocText(document.mirror.text));
      tellPlace(docId, document);
    } else if (kind === 'update') {
      document.shadow.applyTyped(payload, new EditorOrigin(docId), engine.stamp());
    } else if (kind === 'put-back') {
      engine.putBack(docId).catch(logged(`${document.path} could not be put back`));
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
        modelsWork ??= setTimeout(() => engine.startSemanticBackfill(), UNTIL_MODELS_WORK_MS);
        return longAnswer({ tree });
      },
      'doc.open': async ({ path, seed }) => {
        const { document, seeded } = await engine.docOpen(path, seed, { inWindow: true });
        const docId = engine.docHandle(document);
        forward(docId);
        if (isOver) release(docId);
        return { docId, seeded };
      },
      'doc.close': ({ docId }) => {
        stopForwarding(docId);
        return engine.docClose(docId);
      },
      ...extra,
    },
    port,
  );
  const { isThere, isEmptied } = engine.folder;
  if (!isThere) {
    const event: EngineEvent = { type: 'workspace.folder', there: false, ...(isEmptied && { emptied: true }) };
    port.postMessage({ channel: 'event', event });
  }
  let progressToldAt = -Infinity;
  const stopEvents = engine.events.on((event: EngineEvent) => {
    if (event.type === 'workspace.event') return;
    if (event.type === 'search.indexing' && !event.finished) {
      const now = performance.now();
      if (now - progressToldAt < PROGRESS_MS) return;
      progressToldAt = now;
    }
    port.postMessage({ channel: 'event', event: withShortTexts(event) });
  });

  return () => {
    isOver = true;
    clearTimeout(modelsWork);
    for (const docId of Array.from(forwarding.keys())) release(docId);
    port.off?.('message', listen);
    stopServing();
    stopEvents();
  };
}

function withShortTexts(event: EngineEvent): EngineEvent {
  if (event.type !== 'checkpoint.created' && event.type !== 'checkpoint.updated') return event;
  const { checkpoint } = event;
  const [before, after] = [checkpoint.before, checkpoint.after].map((text) => text.slice(0, TOLD_LENGTH));
  return { ...event, checkpoint: { ...checkpoint, before: before!, after: after! } };
}

const logged =
  (what: string) =>
  (error: unknown): void =>
    console.error(what, error);

function forwardAwareness(awareness: Awareness, send: (update: Uint8Array) => void): () => void {
  type Change = { added: number[]; updated: number[]; removed: number[] };
  const tell = ({ added, updated, removed }: Change, origin: unknown): void => {
    const clients = [...added, ...updated, ...removed];
    if (origin !== AWARENESS_IPC_ORIGIN && clients.length) send(encodeAwarenessUpdate(awareness, clients));
  };
  awareness.on('update', tell);
  return () => awareness.off('update', tell);
}
