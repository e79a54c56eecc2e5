import { type DocMessage, type DocSeed, isDocMessage } from '@corvelane/protocol/ipc/doc-channel';
import type { EngineConnection } from './connection/connection.ts';

export type DocChannel = ReturnType<typeof docChannel>;

/** Brings the messages of each open page to whoever opened it. Nothing here outlives the connection. */
export function docChannel({ client, onMessage, onLost, post }: EngineConnection) {
  const handlers = new Map<string, (message: DocMessage) => void>();
  onMessage((message) => {
    if (isDocMessage(message)) handlers.get(message.docId)?.(message);
  });
  onLost(() => handlers.clear());
  return {
    async docOpen(path: string, handler: (message: DocMessage) => void, seed?: DocSeed) {
      const answer = await client['doc.open']({ path, seed });
      handlers.set(answer.docId, handler);
      return answer;
    },
    docClose: (docId: string) => {
      handlers.delete(docId);
      return client['doc.close']({ docId });
    },
    sendDocMessage: (message: DocMessage): void => post(message),
  };
}
