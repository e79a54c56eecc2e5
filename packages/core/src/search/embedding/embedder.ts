import { setImmediate as nextTurn } from 'node:timers/promises';
import type { EmbedErrorCode } from './messages.ts';

/** Turns texts into vectors that lie near each other when the texts mean the same. */
export interface Embedder {
  /** Names the model and the width: vectors of different spaces cannot be compared. */
  readonly space: string;
  readonly dimensions: number;
  /** One vector for each text, in order. */
  embed(texts: readonly string[]): Promise<Float32Array[]>;
}

/** Needs no files, so search by meaning works from the first start. */
export const DEFAULT_EMBEDDING_MODEL = 'corvelane/hashed-ngrams-v1';
export const DEFAULT_EMBEDDING_DIMENSIONS = 384;

export const vectorSpace = (model: string, dimensions: number): string => `${model}@${dimensions}`;

export class EmbedError extends Error {
  override readonly name = 'EmbedError';
  readonly code: EmbedErrorCode;
  constructor(code: EmbedErrorCode, message: string) {
    super(message);
    this.code = code;
  }

  static is(error: unknown): error is EmbedError {
    return error instanceof EmbedError;
  }
}

const EMBED_BATCH_SIZE = 16;

interface BatchOptions {
  signal?: AbortSignal | undefined;
  onBatch: (vectors: Float32Array[], start: number) => void;
}

/** Embeds many texts a few at a time, so that other work runs in between and a stop loses little. */
export async function embedInBatches(
  embedder: Pick<Embedder, 'embed'>,
  texts: readonly string[],
  { signal, onBatch }: BatchOptions,
): Promise<void> {
  /* oxlint-disable no-await-in-loop */
  for (let start = 0; start < texts.length; start += EMBED_BATCH_SIZE) {
    if (start > 0) await nextTurn();
    if (signal?.aborted) throw new EmbedError('EMBED_CANCELLED', 'the embedding run was cancelled');
    const batch = texts.slice(start, start + EMBED_BATCH_SIZE);
    const vectors = await embedder.embed(batch);
    if (vectors.length !== batch.length) {
      throw new EmbedError('EMBED_WORKER_GONE', `${vectors.length} vectors came for ${batch.length} texts`);
    }
    onBatch(vectors, start);
  }
}
