/*
 * Runs the worker side of an embedding channel. Requests that arrive on the port are validated,
 * queued on one promise chain and answered with vectors or with an error that carries the
 * request's id. The first request that needs the model loads it, and later ones share it. A close
 * request goes through the same queue, so the model and the port are released after the work
 * before it has settled.
 */
import type { MessagePort } from 'node:worker_threads';
import { EMBED_PROTOCOL_VERSION, EmbedderWorkerData, EmbedRequestMessage } from './messages.ts';
import type { EmbedErrorCode, EmbedResponseMessage } from './messages.ts';
import { loadModel, type EmbeddingModel } from './model.ts';

/** The far end of the embedding client: answers each request, one after another, until it is told to close. */
export function serveEmbedding(port: MessagePort, start: unknown): void {
  const settings = EmbedderWorkerData.parse(start);
  let loading: Promise<EmbeddingModel> | null = null;
  let work = Promise.resolve();
  let closing = false;

  const answer = (message: EmbedResponseMessage): void => port.postMessage(message);
  const refuse = (id: number | null, code: EmbedErrorCode, message: string): void =>
    answer({ v: EMBED_PROTOCOL_VERSION, type: 'error', id, code, message });

  const embed = async (id: number, texts: string[]): Promise<void> => {
    // The flag is set when a close arrives and read when a request's turn comes, so requests that
    // still queue ahead of the close are refused as well.
    if (closing) return refuse(id, 'EMBED_CANCELLED', 'the embedding thread is closing');
    try {
      const model = await (loading ??= loadModel(settings));
      const data = await model.embed(texts);
      answer({ v: EMBED_PROTOCOL_VERSION, type: 'vectors', id, dimensions: settings.dimensions, data });
    } catch (error) {
      // What kept the model from loading may be gone by the next request.
      if (!(await loading?.catch(() => null))) loading = null;
      refuse(id, 'EMBED_MODEL_FAILED', error instanceof Error ? error.message : String(error));
    }
  };

  const close = async (): Promise<void> => {
    // A model that was never asked for, or did not load, leaves nothing to release, and the port
    // closes all the same.
    await (await loading?.catch(() => null))?.close();
    port.close();
  };

  port.on('message', (message: unknown) => {
    const parsed = EmbedRequestMessage.safeParse(message);
    if (!parsed.success) {
      // Object() makes null or a plain value safe to destructure, so even such a message is
      // answered, with a null id.
      const { v, id } = Object(message) as { v?: unknown; id?: unknown };
      const code = v === EMBED_PROTOCOL_VERSION ? 'EMBED_BAD_MESSAGE' : 'EMBED_PROTOCOL_MISMATCH';
      return refuse(Number.isInteger(id) ? Number(id) : null, code, parsed.error.message);
    }
    const request = parsed.data;
    closing ||= request.type === 'close';
    work = work.then(() => (request.type === 'close' ? close() : embed(request.id, request.texts)));
  });
}
