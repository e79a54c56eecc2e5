import { type EngineClient, isUnderFolder, type RpcPort } from '@corvelane/protocol';
import { decodeDocPlace, isDocMessage, type DocMessage, type PagePlace } from '@corvelane/protocol/ipc/doc-channel';
import { isEventEnvelope } from '@corvelane/protocol/ipc/event-envelope';
import * as Y from 'yjs';

export interface SecondEditor {
  text(): string;
  /** Whether the text is in its file, as the editor was last told. */
  place(): PagePlace;
  /** Types at the end, or wherever it is told. */
  type(words: string, at?: number): void;
  /** Where the page stands, as the editor was last told. */
  path(): string;
  close(): Promise<unknown>;
}

/** Opens a page as a window does, with a copy of the text of its own. */
export async function openInEditor(
  { ask, port }: { ask: EngineClient; port: RpcPort },
  path: string,
): Promise<SecondEditor> {
  const { docId } = await ask['doc.open']({ path });
  const doc = new Y.Doc();
  const text = doc.getText('content');
  const send = (kind: DocMessage['kind'], payload: Uint8Array): void =>
    port.postMessage({ channel: 'doc', docId, kind, payload });
  let placed: { place: PagePlace; path: string } = { place: 'here', path };
  const arrived = new Promise<void>((resolve) => {
    port.on('message', (message) => {
      if (isEventEnvelope(message) && message.event.type === 'path.moved') {
        const { from, to } = message.event;
        if (isUnderFolder(from, placed.path)) placed = { ...placed, path: to + placed.path.slice(from.length) };
      }
      if (!isDocMessage(message) || message.docId !== docId) return;
      if (message.kind === 'place') placed = decodeDocPlace(message.payload);
      if (!/update|step-2/.test(message.kind)) return;
      Y.applyUpdate(doc, message.payload, 'engine');
      if (message.kind === 'sync-step-2') resolve();
    });
  });
  doc.on('update', (update, origin) => {
    if (origin !== 'engine') send('update', update);
  });
  send('sync-step-1', Y.encodeStateVector(doc));
  await arrived;
  return {
    text: () => text.toString(),
    place: () => placed.place,
    path: () => placed.path,
    type: (words, at = text.length) => text.insert(at, words),
    close: () => ask['doc.close']({ docId }),
  };
}
