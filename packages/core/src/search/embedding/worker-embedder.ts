/*
 * Gives callers an embedder whose work is done on a worker thread, with answers matched to
 * requests by id. A call posts its texts and leaves its resolve and reject in a map, from which
 * the message listener takes them when the answer comes. An exit of the current thread, an answer
 * that does not parse or an error without an id rejects everything in the map. An exit also clears
 * the thread handle, so the next text starts a new thread, unless the client was disposed.
 */
import { Worker } from 'node:worker_threads';
import {
  DEFAULT_EMBEDDING_DIMENSIONS,
  DEFAULT_EMBEDDING_MODEL,
  EmbedError,
  vectorSpace,
  type Embedder,
} from './embedder.ts';
import {
  EMBED_PROTOCOL_VERSION,
  EmbedResponseMessage,
  type EmbedderWorkerData,
  type EmbeddingOptions,
  type EmbedRequestMessage,
} from './messages.ts';

export const EMBED_CLOSE_GRACE_MS = 20_000;

/** What the client needs of a worker thread. */
export type EmbedderThread = Pick<Worker, 'postMessage' | 'on' | 'once' | 'unref'>;

interface Waiting {
  resolve: (vectors: Float32Array[]) => void;
  reject: (error: EmbedError) => void;
}

/** Embeds on a thread of its own, which starts with the first text and again after it died. */
export class WorkerEmbedder implements Embedder {
  readonly space: string;
  readonly dimensions: number;
  readonly #spawn: () => EmbedderThread;
  readonly #pending = new Map<number, Waiting>();
  #handle: EmbedderThread | null = null;
  /**
   * Ids run on when a thread is replaced, so an answer can never be taken for that of a request to
   * another thread.
   */
  #nextId = 0;
  #disposed = false;

  constructor(options: { space: string; dimensions: number; spawn: () => EmbedderThread }) {
    this.space = options.space;
    this.dimensions = options.dimensions;
    this.#spawn = options.spawn;
  }

  async embed(texts: readonly string[]): Promise<Float32Array[]> {
    if (texts.length === 0) return [];
    if (this.#disposed) throw disposed();
    // No await comes before this assignment, so calls made together share one thread.
    const thread = (this.#handle ??= this.#start());
    const id = this.#nextId++;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { resolve, reject });
      post(thread, { v: EMBED_PROTOCOL_VERSION, type: 'embed', id, texts: [...texts] });
    });
  }

  /** Answers whether the thread ended in time. It is never ended by force: its model may be in the middle of its work. */
  async dispose(): Promise<boolean> {
    this.#disposed = true;
    this.#failAll(disposed());
    const thread = this.#handle;
    if (!thread) return true;
    // With the handle cleared, the exit listener from #start ignores this thread's end, which is
    // expected here and no failure.
    this.#handle = null;
    return new Promise((resolve) => {
      const grace = setTimeout(() => resolve(false), EMBED_CLOSE_GRACE_MS);
      thread.once('exit', () => {
        clearTimeout(grace);
        resolve(true);
      });
      post(thread, { v: EMBED_PROTOCOL_VERSION, type: 'close' });
      // The thread alone no longer keeps the process alive, but the timer above still does until
      // the exit comes or the grace period is over.
      thread.unref();
    });
  }

  #start(): EmbedderThread {
    const thread = this.#spawn();
    // Kept until "exit" follows, because the error says more about the cause than the exit code
    // does.
    let failure: unknown;
    thread.on('message', (answer: unknown) => this.#take(answer));
    thread.on('error', (error: unknown) => {
      failure = error;
      console.error('the embedding worker failed', error);
    });
    thread.on('exit', (code: number) => {
      if (this.#handle !== thread) return;
      this.#handle = null;
      const how = failure === undefined ? `exited with ${code}` : `failed: ${messageOf(failure)}`;
      this.#failAll(new EmbedError('EMBED_WORKER_GONE', `the embedding worker ${how}`));
    });
    return thread;
  }

  #take(message: unknown): void {
    const parsed = EmbedResponseMessage.safeParse(message);
    if (!parsed.success) return this.#failAll(new EmbedError('EMBED_WORKER_GONE', parsed.error.message));
    const answer = parsed.data;
    if (answer.type === 'vectors') {
      return this.#settle(answer.id)?.resolve(unpackVectors(answer.data, answer.dimensions));
    }
    const error = new EmbedError(answer.code, answer.message);
    if (answer.id === null) this.#failAll(error);
    else this.#settle(answer.id)?.reject(error);
  }

  /**
   * Taking the entry out means that a request settles once: a second answer with its id, or one
   * that comes after #failAll, finds nothing and has no effect.
   */
  #settle(id: number): Waiting | undefined {
    const waiting = this.#pending.get(id);
    this.#pending.delete(id);
    return waiting;
  }

  #failAll(error: EmbedError): void {
    const waiting = [...this.#pending.values()];
    this.#pending.clear();
    for (const { reject } of waiting) reject(error);
  }
}

/** Nothing starts until the first text comes. */
export function workerEmbedder(
  workerPath: string | URL,
  options: EmbeddingOptions,
  thread: { execArgv?: string[] } = {},
  model = DEFAULT_EMBEDDING_MODEL,
  dimensions = DEFAULT_EMBEDDING_DIMENSIONS,
): WorkerEmbedder {
  const workerData: EmbedderWorkerData = { v: EMBED_PROTOCOL_VERSION, model, dimensions, options };
  return new WorkerEmbedder({
    space: vectorSpace(model, dimensions),
    dimensions,
    spawn: () => new Worker(workerPath, { ...thread, workerData }),
  });
}

/** Cuts vectors that came back to back; a remainder too short for one is dropped. */
function unpackVectors(data: Float32Array, dimensions: number): Float32Array[] {
  // With 5 numbers and 2 dimensions, floor(5 / 2) gives 2 vectors, cut from 0 to 2 and from 2 to
  // 4. Each slice is a copy with a buffer of its own.
  return Array.from({ length: Math.floor(data.length / dimensions) }, (_, index) =>
    data.slice(index * dimensions, (index + 1) * dimensions),
  );
}

const disposed = (): EmbedError => new EmbedError('EMBED_CANCELLED', 'the embedding worker was disposed');
const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
const post = (thread: EmbedderThread, message: EmbedRequestMessage): void => thread.postMessage(message);
