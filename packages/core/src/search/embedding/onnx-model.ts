/*
 * Runs a sentence-embedding network on a batch of texts. Each text is cut into token ids,
 * shortened if need be and padded to the longest of its batch, since the network takes rectangular
 * tensors. The network answers with one vector per token, and these are merged into one vector of
 * length 1 per text. The session is created once, serves every call and is held until close.
 */
import { readFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Tokenizer } from '@huggingface/tokenizers';
import { env, InferenceSession, Tensor } from 'onnxruntime-web';
import { normalized } from './hashed-ngrams.ts';
import type { EmbeddingModel } from './model.ts';

const DEFAULT_MOST_TOKENS = 256;

/** A sentence-embedding network of the BERT kind, with its own tokenizer. */
export async function loadOnnxModel(folder: string, dimensions: number): Promise<EmbeddingModel> {
  const read = (file: string): Record<string, unknown> => JSON.parse(readFileSync(join(folder, file), 'utf8'));
  const tokenizerConfig = read('tokenizer_config.json');
  const tokenizer = new Tokenizer(read('tokenizer.json'), tokenizerConfig);
  // A tokenizer may announce a far larger limit, so 512 caps it; with no limit given, 256 holds.
  const mostTokens = Math.min(Number(tokenizerConfig['model_max_length'] ?? DEFAULT_MOST_TOKENS), 512);
  // Half the machine stays free for the person.
  env.wasm.numThreads = Math.max(1, Math.min(4, Math.floor(availableParallelism() / 2)));
  const session = await InferenceSession.create(readFileSync(join(folder, 'onnx', 'model.onnx')));

  return {
    embed: async (texts) => {
      const rows = texts.map((text) => shortened(tokenizer.encode(text).ids, mostTokens));
      const width = Math.max(...rows.map((row) => row.length));
      // The int64 tensors need BigInt values, laid out row after row.
      const tensor = (valueAt: (row: number[], at: number) => number): Tensor =>
        new Tensor(
          'int64',
          BigInt64Array.from(rows.flatMap((row) => Array.from({ length: width }, (_, at) => BigInt(valueAt(row, at))))),
          [rows.length, width],
        );
      // For texts of 5 and 3 tokens the width is 5, and the second row of the mask reads 1, 1, 1,
      // 0, 0.
      const inputs: Record<string, Tensor> = {
        input_ids: tensor((row, at) => row[at] ?? 0),
        attention_mask: tensor((row, at) => Number(at < row.length)),
        token_type_ids: tensor(() => 0),
      };
      // Passes only the inputs the network names, as some take no token_type_ids.
      const wanted = Object.fromEntries(session.inputNames.map((name) => [name, inputs[name]!]));
      const output = (await session.run(wanted))[session.outputNames[0]!]!;
      return meansOf(
        output.data as Float32Array,
        rows.map((row) => row.length),
        width,
        dimensions,
      );
    },
    close: async () => session.release(),
  };
}

/** Cuts a long text but keeps the mark that ends it. */
const shortened = (ids: number[], most: number): number[] =>
  ids.length <= most ? ids : [...ids.slice(0, most - 1), ids.at(-1)!];

/** A text's vector is the mean over its tokens, the padding left out. */
function meansOf(data: Float32Array, lengths: number[], width: number, dimensions: number): Float32Array<ArrayBuffer> {
  const means = new Float32Array(lengths.length * dimensions);
  for (const [row, length] of lengths.entries()) {
    // A view into means, so adding to it fills the result in place.
    const mean = means.subarray(row * dimensions, (row + 1) * dimensions);
    for (let token = 0; token < length; token++) {
      // Padded rows all take the full width: row 1, token 2 at width 5 and 384 dimensions starts
      // at (5 + 2) * 384 = 2688.
      const start = (row * width + token) * dimensions;
      for (let at = 0; at < dimensions; at++) mean[at]! += data[start + at]!;
    }
    // The sum is never divided by the number of tokens: scaling to length 1 gives the same vector
    // either way.
    normalized(mean);
  }
  return means;
}
