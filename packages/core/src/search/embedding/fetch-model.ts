import { randomBytes } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';

const MODEL_FILES = ['config.json', 'tokenizer.json', 'tokenizer_config.json', 'onnx/model.onnx'];

/** Fetches a model's files. Its folder appears only once all of them are complete. */
export async function fetchModel(address: string, target: string): Promise<void> {
  const partial = `${target}.${randomBytes(6).toString('hex')}.partial`;
  try {
    for (const file of MODEL_FILES) {
      // oxlint-disable-next-line no-await-in-loop
      await fetchFile(`${address}/${file}`, join(partial, file));
    }
    await rename(partial, target);
  } finally {
    await rm(partial, { recursive: true, force: true });
  }
}

async function fetchFile(address: string, target: string): Promise<void> {
  const response = await fetch(address);
  if (!response.ok || !response.body) throw new Error(`${address} answered ${response.status}`);
  await mkdir(dirname(target), { recursive: true });
  // A body shorter than announced ends this with an error.
  await pipeline(Readable.fromWeb(response.body), createWriteStream(target));
}
