// What the engine and its embedding thread say to each other.
import { record, z } from '@corvelane/protocol/util/schema';

export const EMBED_PROTOCOL_VERSION = 1;

const version = z.literal(EMBED_PROTOCOL_VERSION);
const id = z.int().min(0);
const dimensions = z.int().positive();

/** What the thread is given when it starts. */
export const EmbedderWorkerData = record({
  v: version,
  model: z.string().min(1),
  dimensions,
  options: record({
    /** Holds the models, one folder for each identifier. */
    modelPath: z.string().optional(),
    allowDownload: z.boolean().optional(),
    /** Holds the models that were fetched. */
    cacheDir: z.string().optional(),
    /** Where missing models are fetched from. Without an address nothing is. */
    source: z.url({ protocol: /^https?$/ }).optional(),
  }),
});
export type EmbedderWorkerData = z.infer<typeof EmbedderWorkerData>;
export type EmbeddingOptions = EmbedderWorkerData['options'];

export const EmbedRequestMessage = z.discriminatedUnion('type', [
  record({ v: version, type: z.literal('embed'), id, texts: z.array(z.string()) }),
  record({ v: version, type: z.literal('close') }),
]);
export type EmbedRequestMessage = z.infer<typeof EmbedRequestMessage>;

export const EmbedErrorCode = z.enum([
  'EMBED_BAD_MESSAGE',
  'EMBED_PROTOCOL_MISMATCH',
  'EMBED_MODEL_FAILED',
  'EMBED_WORKER_GONE',
  'EMBED_CANCELLED',
]);
export type EmbedErrorCode = z.infer<typeof EmbedErrorCode>;

export const EmbedResponseMessage = z.discriminatedUnion('type', [
  record({ v: version, type: z.literal('vectors'), id, dimensions, data: z.instanceof(Float32Array) }),
  /** Without an id the request was too malformed to name, and every waiting one is in doubt. */
  record({ v: version, type: z.literal('error'), id: id.nullable(), code: EmbedErrorCode, message: z.string() }),
]);
export type EmbedResponseMessage = z.infer<typeof EmbedResponseMessage>;
