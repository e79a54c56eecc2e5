/*
 * Tries out the native pieces of a build by really using them: a vector extension loaded into a
 * database in memory, an embedding computed by a worker, and a runtime started as a child process.
 * Each probe resolves to a short text saying what it found and throws when that is not as
 * expected, which the runner turns into a passed or failed check. What the last two compare with
 * is read from files beside the model and the runtime.
 */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { promisify } from 'node:util';
import { DEFAULT_EMBEDDING_MODEL } from '@corvelane/core/search/embedding/embedder';
import { workerEmbedder } from '@corvelane/core/search/embedding/worker-embedder';
import { record, z } from '@corvelane/protocol/util/schema';
import type { EmbeddingPlace } from '@corvelane/shared/engine-messages';
import { load as loadVectorExtension } from 'sqlite-vec';
import { runtimeVersion } from './runtime-manifest.ts';
import type { Probe } from './self-test.ts';

const ModelConfig = record({ hidden_size: z.int().positive() });

interface Build {
  embedderScript: string;
  embedding: EmbeddingPlace;
  nodeRuntime: string;
  /** Where the runtime says which version it is; its own place unless given. */
  runtimeManifest?: string;
}

export const selfTestProbes = (build: Build): Probe[] => [
  { name: 'sqlite-vec loads', find: vectorExtension },
  { name: 'embedder answers', find: () => embedding(build) },
  { name: 'node runtime runs', find: () => nodeRuntime(build) },
];

async function vectorExtension(): Promise<string> {
  // SQLite in Node refuses to load extensions unless the connection was opened with this option.
  const db = new DatabaseSync(':memory:', { allowExtension: true });
  try {
    loadVectorExtension(db);
    return String(db.prepare('SELECT vec_version() AS version').get()?.['version']);
  } finally {
    db.close();
  }
}

async function embedding({ embedding: options, embedderScript }: Build): Promise<string> {
  const file = join(options.modelPath, DEFAULT_EMBEDDING_MODEL, 'config.json');
  const config = ModelConfig.safeParse(JSON.parse(await readFile(file, 'utf8')));
  if (!config.success) throw new Error(`no hidden_size in ${file}`);
  // The model's own config sets the measure: with a hidden_size of 768, a vector of 384 numbers
  // fails.
  const expected = config.data.hidden_size;
  const embedder = workerEmbedder(embedderScript, options);
  try {
    const [vector] = await embedder.embed(['hello']);
    if (!vector) throw new Error('the embedder answered with no vector');
    if (vector.length !== expected) throw new Error(`expected ${expected} dimensions, got ${vector.length}`);
    return `${vector.length} dimensions`;
  } finally {
    await embedder.dispose();
  }
}

async function nodeRuntime({ nodeRuntime: program, runtimeManifest }: Build): Promise<string> {
  const expected = await runtimeVersion(runtimeManifest);
  // Node prints its version with a "v" and a line break, hence the trim here and the "v" that
  // runtimeVersion puts in front.
  const actual = (await promisify(execFile)(program, ['--version'])).stdout.trim();
  if (actual !== expected) throw new Error(`expected ${expected}, got ${actual}`);
  return actual;
}
