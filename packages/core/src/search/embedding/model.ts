/*
 * Picks and opens the model that turns texts into vectors. A folder already on the computer comes
 * first; failing that, the default model is computed by hashing and any other is fetched, if the
 * options allow it. The model's config.json then decides between hashing and the ONNX network.
 * Either way the caller gets the same interface, with the vectors of all texts in one array.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { record, z } from '@corvelane/protocol/util/schema';
import { resolveInside } from '@corvelane/storage/resolve-inside';
import { DEFAULT_EMBEDDING_MODEL } from './embedder.ts';
import { fetchModel } from './fetch-model.ts';
import { hashedNgrams } from './hashed-ngrams.ts';
import type { EmbedderWorkerData, EmbeddingOptions } from './messages.ts';

export interface EmbeddingModel {
  /** Vectors of length 1, back to back. */
  embed(texts: readonly string[]): Promise<Float32Array<ArrayBuffer>>;
  close(): Promise<void>;
}

/** The file "config.json" of a model. */
export const ModelConfig = record({
  /** The length of one vector. */
  hidden_size: z.int().positive(),
  model_type: z.enum(['hashed-ngrams', 'bert']).optional(),
});

export async function loadModel({ model, dimensions, options }: EmbedderWorkerData): Promise<EmbeddingModel> {
  const folder =
    presentFolder(model, options) ?? (model === DEFAULT_EMBEDDING_MODEL ? null : await fetched(model, options));
  if (!folder) return hashedNgramsModel(dimensions);
  const config = ModelConfig.parse(JSON.parse(readFileSync(join(folder, 'config.json'), 'utf8')));
  // Hashing can fill any width, so hidden_size is not compared for this kind.
  if (config.model_type === 'hashed-ngrams') return hashedNgramsModel(dimensions);
  if (config.hidden_size !== dimensions) {
    throw new Error(`${model} gives vectors of ${config.hidden_size} numbers, where ${dimensions} are expected`);
  }
  // The runtime is large, and most people never load a model that needs it.
  const { loadOnnxModel } = await import('./onnx-model.ts');
  return loadOnnxModel(folder, dimensions);
}

function presentFolder(model: string, { modelPath, cacheDir }: EmbeddingOptions): string | undefined {
  // The order is a preference: a model in modelPath hides one of the same name in cacheDir. A
  // folder counts as present once it holds a config.json.
  return [modelPath, cacheDir]
    .filter((place) => place !== undefined)
    .map((place) => resolveInside(place, model))
    .find((folder) => existsSync(join(folder, 'config.json')));
}

async function fetched(model: string, { allowDownload, source, cacheDir }: EmbeddingOptions): Promise<string> {
  // All three options are needed; with one missing, the error tells that the model is absent.
  if (!allowDownload || !source || !cacheDir) throw new Error(`the embedding model ${model} is not on this computer`);
  const target = resolveInside(cacheDir, model);
  await fetchModel(`${source.replace(/\/$/, '')}/${model}`, target);
  return target;
}

const hashedNgramsModel = (dimensions: number): EmbeddingModel => ({
  embed: async (texts) => {
    // With 384 dimensions the second text's vector begins at index 384.
    const data = new Float32Array(texts.length * dimensions);
    for (const [index, text] of texts.entries()) data.set(hashedNgrams(text, dimensions), index * dimensions);
    return data;
  },
  close: async () => undefined,
});
